import { type Editor, Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import type { HighlightColor } from '#shared/body/document.ts'
import { copiedText, pastedHtml, pastedText } from './clipboard.ts'
import { bodyOf } from './content.ts'
import { ROW_DRAG } from './row-drag.ts'

export interface BodyKeysOptions {
  /** A change was dropped, since a body can't hold what it would leave. */
  onRefused: () => void
  onEscape: () => void
  lastHighlight: () => HighlightColor
}

/** Keeps out what a body can't hold, and adds the keys that are the body's own. */
export const bodyKeys = ({ onRefused, onEscape, lastHighlight }: BodyKeysOptions) =>
  Extension.create({
    name: 'bodyKeys',

    addKeyboardShortcuts() {
      // An item holds one line: texts are joined, where lists would be given a second one.
      const joinBack = () => isBesideList(this.editor, -1) && this.editor.commands.joinTextblockBackward()
      const joinOn = () => isBesideList(this.editor, 1) && this.editor.commands.joinTextblockForward()
      return {
        Escape: () => {
          if (!this.editor.view.composing) onEscape()
          return false
        },
        'Shift-Enter': () => this.editor.commands.keyboardShortcut('Enter'),
        Backspace: joinBack,
        'Mod-Backspace': joinBack,
        Delete: joinOn,
        'Mod-Delete': joinOn,
        'Mod-Shift-h': () => this.editor.commands.toggleHighlight({ color: lastHighlight() }),
      }
    },

    addProseMirrorPlugins: () => [
      new Plugin({
        filterTransaction(transaction) {
          if (!transaction.docChanged) return true
          try {
            bodyOf(transaction.doc)
            return true
          } catch {
            onRefused()
            return false
          }
        },
        props: {
          transformPastedHTML: pastedHtml,
          clipboardTextParser: pastedText,
          clipboardTextSerializer: copiedText,
          handleDOMEvents: {
            drop(_, event) {
              if (!event.dataTransfer?.types.includes(ROW_DRAG)) return false
              event.preventDefault()
              return true
            },
          },
        },
      }),
    ],
  })

/** Whether the caret stands at the end of a block, in this direction, where an item or a list comes next. */
function isBesideList({ state }: Editor, direction: 1 | -1): boolean {
  const { empty, $from } = state.selection
  if (!empty || $from.depth === 0) return false
  const inItem = $from.node(-1).type.name === 'listItem'
  // Backspace in front of an item takes it out of its list first.
  if (direction < 0)
    return !inItem && $from.parentOffset === 0 && isList(state.doc.childBefore($from.before()).node)
  return (
    $from.parentOffset === $from.parent.content.size &&
    (inItem || isList(state.doc.childAfter($from.after()).node))
  )
}

const isList = (node: Node | null) => node?.type.name.endsWith('List') ?? false
