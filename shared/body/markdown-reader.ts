import { type BodyDocument, canonicalDoc, MAX_DEPTH, MAX_LIST_START, type TextNode } from './document.ts'
import { InlineReader } from './inline-reader.ts'

export const HEADING_LINE = /^(#{1,3})(?:$|[ \t](.*)$)/
export const LIST_LINE = /^([ \t]*)([-*+]|\d{1,9}[.)])(?:$|[ \t](.*)$)/

/** Reads a markdown text line by line: each line is one paragraph, heading or list item. */
export function markdownToDoc(markdown: string, prefix = 'l', inline = new InlineReader()): BodyDocument {
  const lines = markdown.split(/\r\n|\r|\n/)
  inline.readAhead(lines.map(line => inlineSource(line).text))
  const reader = new LineReader(prefix, inline)
  for (const line of lines) reader.read(line)
  return canonicalDoc({ type: 'doc', content: reader.blocks })
}

/** The part of a line that contains its text, after the marker of a heading or list item, and where it starts. */
export function inlineSource(line: string): { text: string; offset: number } {
  const marked = LIST_LINE.exec(line) ?? HEADING_LINE.exec(line)
  const text = marked ? (marked.at(-1) ?? '') : line
  return { text, offset: line.length - text.length }
}

interface RawList {
  type: 'bulletList' | 'orderedList'
  attrs: { id: string; start?: number }
  content: RawItem[]
}

interface RawText {
  type: 'paragraph' | 'heading'
  attrs: { id: string; level?: number }
  content: readonly TextNode[]
}

interface RawItem {
  type: 'listItem'
  attrs: { id: string }
  content: (RawText | RawList)[]
}

class LineReader {
  readonly blocks: (RawText | RawList)[] = []
  #prefix: string
  #inline: InlineReader
  #count = 0
  /** The list items that a more indented line can still join, outermost first. */
  #open: { item: RawItem; contentIndent: number }[] = []
  #afterListLine = false

  constructor(prefix: string, inline: InlineReader) {
    this.#prefix = prefix
    this.#inline = inline
  }

  read(line: string): void {
    const item = LIST_LINE.exec(line)
    if (item) this.#readItem(item[1]!, item[2]!, item[3] ?? '')
    else this.#readText(line)
    this.#afterListLine = item !== null
  }

  #readText(line: string): void {
    this.#open = []
    const heading = HEADING_LINE.exec(line)
    this.blocks.push(
      heading
        ? {
            type: 'heading',
            attrs: { id: this.#nextId(), level: heading[1]!.length },
            content: this.#inline.read(heading[2] ?? ''),
          }
        : { type: 'paragraph', attrs: { id: this.#nextId() }, content: this.#inline.read(line) },
    )
  }

  #readItem(indent: string, marker: string, text: string): void {
    const width = indentWidth(indent)
    while (this.#open.length && this.#open.at(-1)!.contentIndent > width) this.#open.pop()
    this.#open.length = Math.min(this.#open.length, MAX_DEPTH - 1)
    const parent = this.#open.at(-1)?.item

    const item: RawItem = { type: 'listItem', attrs: { id: this.#nextId() }, content: [] }
    item.content.push({ type: 'paragraph', attrs: { id: this.#nextId() }, content: this.#inline.read(text) })

    const type = /^\d/.test(marker) ? 'orderedList' : 'bulletList'
    const siblings = parent?.content ?? this.blocks
    const last = siblings.at(-1)
    if (last?.type === type && (parent || this.#afterListLine)) {
      last.content.push(item)
    } else {
      const start =
        type === 'orderedList' ? { start: Math.min(Number.parseInt(marker, 10), MAX_LIST_START) } : {}
      siblings.push({ type, attrs: { id: this.#nextId(), ...start }, content: [item] })
    }
    this.#open.push({ item, contentIndent: width + marker.length + 1 })
  }

  #nextId(): string {
    return this.#prefix + (this.#count++).toString(36)
  }
}

function indentWidth(indent: string): number {
  let width = 0
  for (const char of indent) width = char === '\t' ? width + 4 - (width % 4) : width + 1
  return width
}
