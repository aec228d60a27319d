import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'

const BLOCKS = ['paragraph', 'heading', 'bulletList', 'orderedList', 'listItem']

/** Gives every block a permanent id, so that two changed copies of a body can be merged block by block. */
export const BlockIds = Extension.create({
  name: 'blockIds',

  addGlobalAttributes: () => [
    {
      types: BLOCKS,
      attributes: {
        id: {
          default: null,
          keepOnSplit: false,
          parseHTML: element => element.getAttribute('data-id'),
          renderHTML: ({ id }) => (id ? { 'data-id': id } : {}),
        },
      },
    },
  ],

  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction(transactions, old, { doc, tr }) {
        if (!transactions.some(transaction => transaction.docChanged)) return null
        const taken = new Set<string>()
        const nameless: number[] = []
        doc.descendants((node, position) => {
          if (!BLOCKS.includes(node.type.name)) return
          const { id } = node.attrs
          if (id && !taken.has(id)) taken.add(id)
          else nameless.push(position)
        })
        if (!nameless.length) return null

        for (const position of nameless) {
          const id = randomId(taken)
          taken.add(id)
          const start = numberAfterSplit(old.doc, doc, doc.nodeAt(position)!)
          if (start !== null) tr.setNodeAttribute(position, 'start', start)
          tr.setNodeAttribute(position, 'id', id)
        }
        return tr.setMeta('addToHistory', false)
      },
    }),
  ],
})

/** The number for the lower part of a numbered list that was just split in two. Both parts have the list's id. */
function numberAfterSplit(before: Node, after: Node, lower: Node): number | null {
  if (lower.type.name !== 'orderedList') return null
  const [list, upper] = [before, after].map(doc =>
    doc.children.find(({ attrs }) => attrs.id === lower.attrs.id),
  )
  // A pasted copy of a list has its id as well, but adds items.
  if (!list || !upper || upper.childCount + lower.childCount > list.childCount) return null
  return upper.attrs.start + upper.childCount
}

/** A new id of eight hexadecimal digits. */
export function randomId(taken: ReadonlySet<string>): string {
  let id: string
  do id = crypto.getRandomValues(new Uint32Array(1))[0]!.toString(16).padStart(8, '0')
  while (taken.has(id))
  return id
}
