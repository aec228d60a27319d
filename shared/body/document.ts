import { refusal } from '#shared/language/refusal.ts'
import { storableText } from '#shared/storable-text.ts'
import { safeHref } from './link-address.ts'

/**
 * The body of a task or note. Both processes and every device need the same value for the same body, with its
 * keys in the same order, since its JSON is compared and hashed: `canonicalDoc` creates all documents.
 */
export interface BodyDocument {
  readonly type: 'doc'
  readonly content: readonly Block[]
}

export type Block = Paragraph | Heading | List
export type List = BulletList | OrderedList

export interface Paragraph {
  readonly type: 'paragraph'
  readonly attrs: { readonly id: string }
  readonly content?: readonly TextNode[]
}

export interface Heading {
  readonly type: 'heading'
  readonly attrs: { readonly id: string; readonly level: HeadingLevel }
  readonly content?: readonly TextNode[]
}

interface BulletList {
  readonly type: 'bulletList'
  readonly attrs: { readonly id: string }
  readonly content: readonly ListItem[]
}

interface OrderedList {
  readonly type: 'orderedList'
  readonly attrs: { readonly id: string; readonly start: number }
  readonly content: readonly ListItem[]
}

interface ListItem {
  readonly type: 'listItem'
  readonly attrs: { readonly id: string }
  readonly content: readonly [Paragraph, ...List[]]
}

export interface TextNode {
  readonly type: 'text'
  readonly text: string
  readonly marks?: readonly Mark[]
}

export type Mark =
  | { readonly type: 'link'; readonly attrs: { readonly href: string } }
  | { readonly type: 'bold' }
  | { readonly type: 'italic' }
  | { readonly type: 'highlight'; readonly attrs: { readonly color: HighlightColor } }
  | { readonly type: 'code' }

type HeadingLevel = 1 | 2 | 3
export type HighlightColor = (typeof HIGHLIGHT_COLORS)[number]

export const HIGHLIGHT_COLORS = ['yellow', 'green', 'blue', 'pink', 'purple'] as const
export const MARK_ORDER = ['link', 'bold', 'italic', 'highlight', 'code'] as const
/** How deep lists can be nested. */
export const MAX_DEPTH = 8
export const MAX_LIST_START = 999_999_999

export const emptyDoc = (): BodyDocument => ({ type: 'doc', content: [] })

/**
 * Reads any JSON value as a document. What can be mended without losing text is mended: ids, levels, starts,
 * colours, links to other schemes. The whole document is refused if it has an unknown node or mark.
 */
export function canonicalDoc(value: unknown): BodyDocument {
  const doc = record(value)
  if (doc.type !== 'doc') throw badForm()
  const ids = new Ids()
  const content = (doc.content === undefined ? [] : list(doc.content)).map(node =>
    canonicalBlock(record(node), ids),
  )
  ids.settle()
  return { type: 'doc', content }
}

/** The form in which a document is saved and hashed: without blank paragraphs or spaces at its end. */
export function storedDoc(doc: BodyDocument): BodyDocument {
  let length = doc.content.length
  while (length > 0 && isBlankParagraph(doc.content[length - 1]!)) length--
  const content = doc.content.slice(0, length)
  const last = content.at(-1)
  if (last && !isList(last)) content[length - 1] = withTrimmedEnd(last)
  return { type: 'doc', content }
}

export const isEmptyDoc = (doc: BodyDocument): boolean => doc.content.every(isBlankParagraph)

/** A document as text, as windows and services exchange it; empty for an empty document. */
export const docKey = (doc: BodyDocument): string => (isEmptyDoc(doc) ? '' : JSON.stringify(doc))

export function parseDocKey(key: string | null | undefined): BodyDocument {
  if (!key) return emptyDoc()
  let value: unknown
  try {
    value = JSON.parse(key)
  } catch {
    throw badForm()
  }
  return canonicalDoc(value)
}

/** The content of a doc key, without block ids and trailing blanks. */
export function bodyContent(key: string | null | undefined): string {
  const doc = storedDoc(parseDocKey(key))
  return isEmptyDoc(doc) ? '' : withoutIds(doc)
}

/** The JSON form of a document or block without its block ids. */
export const withoutIds = (node: BodyDocument | Block): string =>
  JSON.stringify(node, (name, value) => {
    if (name !== 'attrs') return value
    const { id: _, ...rest } = value
    return rest
  })

export const blockText = (block: Paragraph | Heading): string =>
  block.content?.map(node => node.text).join('') ?? ''

/** Every paragraph and heading in the order of the document: each has one line in its copy. */
export function textBlocks(doc: BodyDocument): (Paragraph | Heading)[] {
  const found: (Paragraph | Heading)[] = []
  const visit = (block: Block) => {
    if (!isList(block)) found.push(block)
    else for (const item of block.content) item.content.forEach(visit)
  }
  doc.content.forEach(visit)
  return found
}

export const isList = (block: Block): block is List =>
  block.type === 'bulletList' || block.type === 'orderedList'

export const isBlank = (text: string): boolean => text.trim() === ''

export const hasCode = (node: TextNode): boolean => node.marks?.[0]?.type === 'code'

/** Appends text to a run, merging it into a neighbour with the same marks; marks must be canonical. */
export function appendText(run: TextNode[], text: string, marks: readonly Mark[]): void {
  if (!text) return
  const last = run.at(-1)
  if (last && sameMarks(last.marks ?? [], marks)) {
    run[run.length - 1] = { ...last, text: last.text + text }
  } else {
    run.push(marks.length ? { type: 'text', text, marks } : { type: 'text', text })
  }
}

export const sameMark = (a: Mark, b: Mark): boolean =>
  a.type === b.type &&
  (a.type !== 'link' || a.attrs.href === (b as typeof a).attrs.href) &&
  (a.type !== 'highlight' || a.attrs.color === (b as typeof a).attrs.color)

export function canonicalMarks(value: unknown): readonly Mark[] {
  if (value === undefined || value === null) return NO_MARKS
  const found: { [type in Mark['type']]?: Mark } = {}
  for (const element of list(value)) {
    const mark = record(element)
    if (mark.type === 'bold' || mark.type === 'italic' || mark.type === 'code') {
      found[mark.type] = { type: mark.type }
    } else if (mark.type === 'link') {
      const href = safeHref(attrsOf(mark).href)
      if (href !== null) found.link = { type: 'link', attrs: { href: storableText(href) } }
    } else if (mark.type === 'highlight') {
      found.highlight = { type: 'highlight', attrs: { color: colorOf(attrsOf(mark).color) } }
    } else {
      throw badForm()
    }
  }
  if (found.code) return [found.code]
  return MARK_ORDER.map(type => found[type]).filter(mark => mark !== undefined)
}

export const colorOf = (value: unknown): HighlightColor =>
  HIGHLIGHT_COLORS.find(color => color === value) ?? 'yellow'

/**
 * Gives every block a unique id. A valid id is kept by the first block that has it. The other blocks get new
 * ones once all ids are known, so that no new id equals that of a later block.
 */
export class Ids {
  #taken = new Set<string>()
  #waiting: { id: string }[] = []

  claim(block: { attrs: { id: string } }, rawId: unknown): void {
    if (typeof rawId === 'string' && ID.test(rawId) && !this.#taken.has(rawId)) {
      this.#taken.add(rawId)
      block.attrs.id = rawId
    } else {
      this.#waiting.push(block.attrs)
    }
  }

  settle(): void {
    let counter = 0
    for (const attrs of this.#waiting) {
      do attrs.id = `x${(counter++).toString(36)}`
      while (this.#taken.has(attrs.id))
    }
    this.#waiting = []
  }
}

const ID = /^[A-Za-z0-9_-]{1,40}$/
const NO_MARKS: readonly Mark[] = []

type Json = { readonly [name: string]: unknown }

const badForm = () => refusal('bodyForm')

const isRecord = (value: unknown): value is Json =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

function record(value: unknown): Json {
  if (!isRecord(value)) throw badForm()
  return value
}

function list(value: unknown): readonly unknown[] {
  if (!Array.isArray(value)) throw badForm()
  return value
}

const attrsOf = (node: Json): Json => (isRecord(node.attrs) ? node.attrs : {})

function canonicalBlock(node: Json, ids: Ids): Block {
  if (node.type === 'paragraph') return canonicalParagraph(node, ids)
  if (node.type === 'heading') return canonicalHeading(node, ids)
  return canonicalList(node, 1, ids)
}

function canonicalParagraph(node: Json, ids: Ids): Paragraph {
  const paragraph = { type: 'paragraph', attrs: { id: '' } } as const
  ids.claim(paragraph, attrsOf(node).id)
  const content = canonicalInline(node.content)
  return content.length ? { ...paragraph, content } : paragraph
}

function canonicalHeading(node: Json, ids: Ids): Heading {
  const { id, level } = attrsOf(node)
  const clamped = Number.isInteger(level) ? Math.min(Math.max(level as number, 1), 3) : 1
  const heading = { type: 'heading', attrs: { id: '', level: clamped as HeadingLevel } } as const
  ids.claim(heading, id)
  const content = canonicalInline(node.content)
  return content.length ? { ...heading, content } : heading
}

function canonicalList(node: Json, depth: number, ids: Ids): List {
  if (node.type !== 'bulletList' && node.type !== 'orderedList') throw badForm()
  const items = list(node.content)
  if (depth > MAX_DEPTH || !items.length) throw badForm()

  const { id, start } = attrsOf(node)
  const content: ListItem[] = []
  const block: List =
    node.type === 'bulletList'
      ? { type: 'bulletList', attrs: { id: '' }, content }
      : { type: 'orderedList', attrs: { id: '', start: listStart(start) }, content }
  ids.claim(block, id)
  for (const item of items) content.push(canonicalItem(record(item), depth, ids))
  return block
}

const listStart = (value: unknown): number =>
  Number.isInteger(value) && (value as number) >= 0 ? Math.min(value as number, MAX_LIST_START) : 1

function canonicalItem(node: Json, depth: number, ids: Ids): ListItem {
  if (node.type !== 'listItem') throw badForm()
  const [first, ...nested] = list(node.content)
  const paragraph = record(first)
  if (paragraph.type !== 'paragraph') throw badForm()

  const attrs = { id: '' }
  ids.claim({ attrs }, attrsOf(node).id)
  return {
    type: 'listItem',
    attrs,
    content: [
      canonicalParagraph(paragraph, ids),
      ...nested.map(child => canonicalList(record(child), depth + 1, ids)),
    ],
  }
}

function canonicalInline(value: unknown): readonly TextNode[] {
  const run: TextNode[] = []
  if (value === undefined || value === null) return run
  for (const element of list(value)) {
    const node = record(element)
    if (node.type !== 'text' || typeof node.text !== 'string') throw badForm()
    appendText(run, storableText(node.text).replace(/[\r\n]/g, ' '), canonicalMarks(node.marks))
  }
  return run
}

export const sameMarks = (a: readonly Mark[], b: readonly Mark[]): boolean =>
  a.length === b.length && a.every((mark, index) => sameMark(mark, b[index]!))

const isBlankParagraph = (block: Block): boolean => block.type === 'paragraph' && isBlank(blockText(block))

/** Removes spaces at the end, except in inline code. */
function withTrimmedEnd<T extends Paragraph | Heading>(block: T): T {
  const content = [...(block.content ?? [])]
  while (content.length) {
    const last = content.at(-1)!
    if (hasCode(last)) break
    const text = last.text.trimEnd()
    if (text) {
      content[content.length - 1] = { ...last, text }
      break
    }
    content.pop()
  }
  const { content: _, ...bare } = block
  return (content.length ? { ...bare, content } : bare) as T
}
