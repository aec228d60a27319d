import { type BodyDocument, textBlocks } from './document.ts'
import { inlineChars, type LineChar } from './inline-reader.ts'
import { inlineSource } from './markdown-reader.ts'
import { docToMarkdown } from './markdown-writer.ts'

/** A passage of a markdown copy; `end` is exclusive. */
export interface CopyRange {
  readonly start: number
  readonly end: number
}

/** The visible text of a passage of a copy. */
export const copyText = (copy: string, start: number, end: number): string => copyReader(copy)(start, end)

/** `copyText` for many passages of one copy, each line of which is parsed once. */
export function copyReader(copy: string): (start: number, end: number) => string {
  const lines = splitLines(copy)
  return (start, end) =>
    lines
      .filter(line => line.end >= start && line.start < end)
      .map(line =>
        line.chars
          .filter(({ at }) => line.textStart + at >= start && line.textStart + at < end)
          .map(({ char }) => char)
          .join(''),
      )
      .join('\n')
}

/** Finds a passage of one copy in another copy of the same text, whose bytes may differ; null when it can't. */
export function copyRange(copy: string, source: string, range: CopyRange): CopyRange | null {
  const { start, end } = range
  if (!Number.isInteger(start) || !Number.isInteger(end)) return null
  if (start < 0 || start >= end || end > copy.length) return null
  if (copy === source) return range

  const copyLines = splitLines(copy)
  const sourceLines = splitLines(source)
  const moved = (offset: number) => {
    const index = copyLines.findLastIndex(line => line.start <= offset)
    return movedOffset(offset, copyLines[index]!, sourceLines[index], index === copyLines.length - 1)
  }
  const [movedStart, movedEnd] = [moved(start), moved(end)]
  if (movedStart === null || movedEnd === null || movedStart >= movedEnd) return null
  return { start: movedStart, end: movedEnd }
}

/** The offset in its copy of a position in the document; `path` leads to a paragraph or heading by child indexes. */
export function copyOffset(doc: BodyDocument, path: readonly number[], offset: number): number {
  const copy = docToMarkdown(doc)
  const line = splitLines(copy)[textBlocks(doc).indexOf(nodeAt(doc, path) as never)]
  return line ? line.textStart + sourceOffset(line.chars, offset) : copy.length
}

/** The offset in a line's markdown of a visible offset: before opening delimiters, after closing ones. */
export function sourceOffset(chars: readonly LineChar[], visible: number): number {
  let left = Math.max(visible, 0)
  for (const { char, at, from } of chars) {
    if (left === 0) return from
    if (left < char.length) return at + left
    left -= char.length
  }
  return chars.at(-1)?.to ?? 0
}

/** The lines of a copy, which may have been written elsewhere with other line breaks. */
function splitLines(copy: string): CopyLine[] {
  let start = 0
  return copy.split(/(\r\n|\r|\n)/).flatMap((text, index) => {
    const lineStart = start
    start += text.length
    return index % 2 ? [] : new CopyLine(text, lineStart)
  })
}

class CopyLine {
  readonly start: number
  readonly end: number
  /** Where its text begins, after the marker of a heading or list item. */
  readonly textStart: number
  #text: string
  #chars: LineChar[] | undefined

  constructor(line: string, start: number) {
    const { text, offset } = inlineSource(line)
    this.start = start
    this.end = start + line.length
    this.textStart = start + offset
    this.#text = text
  }

  get chars(): LineChar[] {
    this.#chars ??= inlineChars(this.#text)
    return this.#chars
  }
}

function movedOffset(
  offset: number,
  from: CopyLine,
  to: CopyLine | undefined,
  isLast: boolean,
): number | null {
  if (!to) return null
  const [text, source] = [visibleText(from), visibleText(to)]
  if (text !== source && !(isLast && text === source.trimEnd())) return null

  let visible = 0
  for (const { char, at } of from.chars) {
    visible += Math.min(Math.max(offset - from.textStart - at, 0), char.length)
  }
  return to.textStart + sourceOffset(to.chars, visible)
}

const visibleText = (line: CopyLine) => line.chars.map(({ char }) => char).join('')

function nodeAt(doc: BodyDocument, path: readonly number[]): unknown {
  let node: { readonly content?: readonly unknown[] } | undefined = doc
  for (const index of path) node = node?.content?.[index] as typeof node
  return node
}
