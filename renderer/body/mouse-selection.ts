import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'

/** How often a resting mouse scrolls, in milliseconds. */
const PACE = 80

/**
 * Selecting with the mouse scrolls past the edges of the visible text, even while the mouse rests. A click on the text
 * never scrolls: it would move another line under the pointer, and select what is between.
 */
export const MouseSelection = Extension.create({
  name: 'mouseSelection',

  addProseMirrorPlugins() {
    let again = 0
    return [
      new Plugin({
        props: {
          handleScrollToSelection(view) {
            clearTimeout(again)
            const { event } = window
            if (!(event instanceof MouseEvent)) return false
            if (view.dom.contains(event.target as Node)) {
              // A hand that trembles selects a letter.
              const { from, to } = view.state.selection
              return event.type === 'mousedown' || to - from < 3
            }
            // Until the button is released, the editor selects up to the mouse at each of these events. It scrolls only
            // if that changes the selection, so this ends with the text.
            const move = () => document.dispatchEvent(new MouseEvent('mousemove', event))
            if (event.type === 'mousemove') again = window.setTimeout(move, PACE)
            return false
          },
        },
      }),
    ]
  },
})
