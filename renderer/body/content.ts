import { type Editor, getMarkRange, type JSONContent } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import type { Mark, Node } from '@tiptap/pm/model'
import { Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { type CopyRange, copyOffset } from '#shared/body/copy-range.ts'
import {
  type Block,
  type BodyDocument,
  canonicalDoc,
  isEmptyDoc,
  isList,
  parseDocKey,
  storedDoc,
} from '#shared/body/document.ts'
import { safeHref } from '#shared/body/link-address.ts'
import { docToMarkdown } from '#shared/body/markdown-writer.ts'
import { randomId } from './block-ids.ts'
import { replaceChanged } from './replace-changed.ts'

/** The editor content of a doc key. */
export const toContent = (key: string): JSONContent =>
  key
    ? (parseDocKey(key) as unknown as JSONContent)
    : // With an id from the start: adding it with the first letter would interrupt IME composition.
      { type: 'doc', content: [{ type: 'paragraph', attrs: { id: randomId(new Set()) } }] }

/** The body for an editor document. Throws if a body can't store it. */
export function bodyOf(doc: Node): BodyDocument {
  const known = bodies.get(doc)
  if (known) return known
  // Blocks are cached, since this runs at each key press.
  const content = doc.children.map(blockOf)
  const ids = content.flatMap(idsOf)
  const body: BodyDocument =
    new Set(ids).size === ids.length ? { type: 'doc', content } : canonicalDoc(doc.toJSON())
  bodies.set(doc, body)
  return body
}

export function editorKey(editor: Editor): string {
  const body = bodyOf(editor.state.doc)
  return isEmptyDoc(body) ? '' : `{"type":"doc","content":[${body.content.map(jsonOf).join(',')}]}`
}

const bodies = new WeakMap<Node, BodyDocument>()
const blocks = new WeakMap<Node, Block>()
const texts = new WeakMap<Block, string>()

function blockOf(node: Node): Block {
  const block = blocks.get(node) ?? canonicalDoc({ type: 'doc', content: [node.toJSON()] }).content[0]!
  blocks.set(node, block)
  return block
}

function jsonOf(block: Block): string {
  const text = texts.get(block) ?? JSON.stringify(block)
  texts.set(block, text)
  return text
}

const idsOf = (block: Block): string[] =>
  isList(block)
    ? [block.attrs.id, ...block.content.flatMap(item => [item.attrs.id, ...item.content.flatMap(idsOf)])]
    : [block.attrs.id]

/**
 * Shows a body that was changed elsewhere. Only the difference is replaced, which keeps the caret and the undo steps.
 * Undo doesn't revert the change.
 */
export function showContent(editor: Editor, key: string): void {
  const change = changeTo(editor, key)
  if (change) editor.view.dispatch(change.setMeta('addToHistory', false).setMeta('preventUpdate', true))
}

/** Replaces the body as the user's own edit, in a separate undo step. */
export function takeContent(editor: Editor, key: string): void {
  const change = changeTo(editor, key)
  if (!change) return
  editor.view.dispatch(closeHistory(change))
  editor.view.dispatch(closeHistory(editor.state.tr))
}

function changeTo({ state, schema }: Editor, key: string): Transaction | null {
  const { doc, tr } = state
  const next = schema.nodeFromJSON(toContent(key))
  if (doc.eq(next)) return null
  replaceChanged(tr, next)
  const change = tr.doc.eq(next) ? tr : state.tr.replaceWith(0, doc.content.size, next.content)
  // Only typed addresses become links.
  return change.setMeta('preventAutolink', true)
}

/** A selected passage of the body, as a range of its markdown copy. */
export interface SelectedPassage extends CopyRange {
  readonly copy: string
}

export function selectionInCopy(editor: Editor): SelectedPassage | null {
  const { selection, doc } = editor.state
  if (selection.empty) return null
  const { from, to } = TextSelection.between(selection.$from, selection.$to)
  const body = storedDoc(bodyOf(doc))
  const [start, end] = [from, to].map(position => {
    const { path, offset } = located(editor, position)
    return copyOffset(body, path, offset)
  }) as [number, number]
  return start < end ? { start, end, copy: docToMarkdown(body) } : null
}

/** The path of child indexes to the block at a position, and the offset in that block. */
export function located(editor: Editor, position: number): { path: number[]; offset: number } {
  const $position = editor.state.doc.resolve(position)
  const path = Array.from({ length: $position.depth }, (_, depth) => $position.index(depth))
  return { path, offset: $position.parentOffset }
}

/** The address of the link at, or right after, a position. */
export const linkAt = (view: EditorView, position: number): string | undefined =>
  hrefOf(view.state.doc.nodeAt(position))

/** The address of a link that ends at the caret. What is typed there isn't part of it. */
export const linkBefore = ({ state: { selection } }: Editor): string | undefined =>
  selection.empty ? hrefOf(selection.$from.nodeBefore) : undefined

const hrefOf = (node: Node | null): string | undefined =>
  node?.marks.find(mark => mark.type.name === 'link')?.attrs.href

/**
 * Links the selected words, or the link at the caret. Without either, inserts the typed address. The caret goes behind
 * it, or the next letter would replace the words, unless the user has gone on elsewhere.
 */
export function setLink({ view, state }: Editor, place: Selection, typed: string, href: string): void {
  const { schema, selection, tr } = state
  const type = schema.marks.link!
  const link = type.create({ href })
  const range = place.empty ? getMarkRange(place.$from, type) : place
  if (range) replaceMark(tr, range.from, range.to, link)
  else tr.insert(place.from, schema.text(typed, [link]))
  const end = range ? range.to : place.from + typed.length
  // If all is selected, `end` is behind the last block.
  if (place.eq(selection)) tr.setSelection(Selection.near(tr.doc.resolve(end), -1))
  view.dispatch(tr.setMeta('preventAutolink', true))
}

/**
 * Removes the former link or colour first. If the new one replaced it in one step, that would have twice as many steps
 * each time it is undone and redone.
 */
export const replaceMark = (tr: Transaction, from: number, to: number, mark: Mark): Transaction =>
  tr.removeMark(from, to, mark.type).addMark(from, to, mark)

/** The complete address for a typed one, or null if it is invalid. */
export function linkAddress(typed: string): string | null {
  const address = typed.trim()
  // With "https://" in front, a file's path would pass for an address.
  if (!address || /^(?:[a-z]:)?[\\/](?!\/)/i.test(address)) return null
  if (/^[a-z]+:\/\//i.test(address)) return safeHref(address)
  const scheme = /^[^\s/:@]+@[^\s/:@]+$/.test(address) ? 'mailto:' : 'https://'
  return safeHref(address) ?? safeHref(scheme + address)
}
