import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'

/** How often a resting mouse scrolls, in milliseconds. */
const PACE = 80

/**
 * Selecting with the mouse scrolls past the edges of the visible text, even while the mouse rests. Over the text it never
 * scrolls: otherwise a click on the lowest line would move another one under the pointer, and select what is between.
 */
export const MouseSelection = Extension.create({
  name: 'mouseSelection',

  addProseMirrorPlugins() {
    /** The last event while the button is pressed. */
    let mouse: MouseEvent | null = null
    const isOverText = (text: Element) => mouse !== null && text.contains(mouse.target as Node)
    return [
      new Plugin({
        props: {
          handleScrollToSelection: view => isOverText(view.dom),
          handleDOMEvents: {
            mousedown(view, press) {
              mouse = press
              const stop = new AbortController()
              const follow = (event: MouseEvent) => {
                mouse = event.buttons ? event : null
                if (!mouse) stop.abort()
              }
              for (const name of ['mousemove', 'mouseup', 'dragend'] as const)
                window.addEventListener(name, follow, { capture: true, signal: stop.signal })
              // The editor selects and scrolls at each of these events.
              const again = setInterval(() => {
                if (mouse && !isOverText(view.dom))
                  mouse.target?.dispatchEvent(new MouseEvent('mousemove', mouse))
              }, PACE)
              stop.signal.addEventListener('abort', () => clearInterval(again))
            },
          },
        },
      }),
    ]
  },
})
