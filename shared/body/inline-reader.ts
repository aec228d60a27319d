import { appendText, canonicalMarks, type Mark, type TextNode } from './document.ts'
import { BodyBudget, LINE_BUDGET, parseCost } from './inline-cost.ts'
import { endOf, type MarkdownNode, type ParsedLine, parseLines, startOf } from './inline-parser.ts'
import { safeHref } from './link-address.ts'

/** One visible character of a line of markdown, and the part of the source that it was read from. */
export interface LineChar {
  /** A character, or "==" where a highlight marker has no partner. */
  readonly char: string
  readonly marks: readonly Mark[]
  readonly at: number
  /** Where its source begins and ends, with an escaping backslash or the delimiters around a marked run. */
  readonly from: number
  readonly to: number
}

export function inlineChars(line: string): LineChar[] {
  const pieces =
    isPlain(line) || lineCost(line) > LINE_BUDGET ? plainPiece(line, 0, line.length) : readPieces([line])[0]!
  return pieces.flatMap(({ text, isMarker, marks, at, from, to }) => {
    const chars = isMarker ? [text] : [...text]
    let next = at
    return chars.map((char, index) => {
      const at = next
      next += char.length
      return { char, marks, at, from: index ? at : from, to: index < chars.length - 1 ? next : to }
    })
  })
}

export const parseInlineLine = (line: string): readonly TextNode[] => new InlineReader().read(line)

/**
 * Reads the lines of one body and caches them, since a merge reads most lines three times. A line beyond its
 * own budget is plain text, and so is every line after the body's budget is used up.
 */
export class InlineReader {
  #known = new Map<string, readonly TextNode[]>()
  #unparsed = new Set<string>()
  #refusing = new Set<string>()
  readonly #budget: BodyBudget

  constructor(body?: { hasEnvelope: boolean }) {
    this.#budget = new BodyBudget(body)
  }

  read(line: string): readonly TextNode[] {
    if (isPlain(line)) return line ? [{ type: 'text', text: line }] : []
    if (!this.#known.has(line)) this.readAhead([line])
    return this.#known.get(line)!
  }

  /** Whether a line that was read became plain text because of a budget. */
  skipped(line: string): boolean {
    return this.#unparsed.has(line)
  }

  /** Whether a line that was read has a link whose address was refused. */
  refusedLink(line: string): boolean {
    return this.#refusing.has(line)
  }

  /** Reads lines that will be needed together, which takes less time than one by one. */
  readAhead(lines: readonly string[]): void {
    let batch: string[] = []
    let batchCost = 0
    for (const line of new Set(lines)) {
      if (isPlain(line) || this.#known.has(line)) continue
      const cost = this.#budget.usedUp ? Number.POSITIVE_INFINITY : lineCost(line)
      if (cost > LINE_BUDGET) {
        this.#unparsed.add(line)
        this.#known.set(line, [{ type: 'text', text: line }])
        continue
      }
      batch.push(line)
      batchCost += cost
      if (batchCost < COST_AT_ONCE) continue
      this.#parse(batch, batchCost)
      batch = []
      batchCost = 0
    }
    if (batch.length) this.#parse(batch, batchCost)
  }

  #parse(lines: readonly string[], cost: number): void {
    this.#budget.spend(cost)
    for (const [index, pieces] of readPieces(lines).entries()) {
      const runs = toNodes(pieces)
      this.#known.set(lines[index]!, runs)
      if (pieces.some(piece => piece.isRefused)) this.#refusing.add(lines[index]!)
      this.#budget.earn(lines[index]!, runs)
    }
  }
}

const lineCost = (line: string) => parseCost(line.slice(...markedWords(line)))

/** Parsing lines together saves calls, but with much markup each line then takes longer. */
const COST_AT_ONCE = 2000

/** Text without anything that could be markup or a link: most lines, which need no parser. */
const isPlain = (text: string) => !MARKUP.test(text)

/** An underscore inside a word is no markup. */
const MARKUP = /[\\`*<@\0\r\n]|(?<![a-z\d])_|_(?![a-z\d])|\]\(|==|:\/\/|www\./i
/** Also every underscore and the two ends of a link, which are markup only together with its middle. */
const MAY_BE_MARKUP = new RegExp(`${MARKUP.source}|[[)_]`, 'gi')

/** Characters with the same marks that follow each other in the source; `from` and `to` as for one of them. */
interface Piece {
  readonly text: string
  /** The "==" of a highlight, as long as it has no partner. */
  readonly isMarker?: boolean
  /** The brackets or the address of a link whose address was refused: it stays as it was written. */
  isRefused?: boolean
  marks: readonly Mark[]
  readonly at: number
  from: number
  to: number
}

const plainPiece = (line: string, at: number, to: number): Piece[] =>
  at < to ? [{ text: line.slice(at, to), marks: [], at, from: at, to }] : []

function toNodes(pieces: readonly Piece[]): TextNode[] {
  const run: TextNode[] = []
  for (const { text, marks } of pieces) appendText(run, text.replace(/[\r\n]/g, ' '), canonicalMarks(marks))
  return run
}

function readPieces(lines: readonly string[]): Piece[][] {
  try {
    const marked = lines.map(line => new MarkedLine(line))
    return parseLines(marked.map(({ text }) => text)).map((parsed, index) => marked[index]!.read(parsed))
  } catch {
    // Thousands of nested marks overflow the stack. Such a line is plain text: a body must always be readable.
    return lines.map(line => (lines.length > 1 ? readPieces([line])[0]! : plainPiece(line, 0, line.length)))
  }
}

const CODE: readonly Mark[] = [{ type: 'code' }]
const HIGHLIGHT: Mark = { type: 'highlight', attrs: { color: 'yellow' } }
const HIGHLIGHT_MARKER = /(?<![\\=])==(?!=)/g

/**
 * A line while it is parsed. The parser doesn't know highlights: each marker is replaced with one placeholder
 * character, and the pairs are found afterwards.
 */
class MarkedLine {
  /** The parser's input. */
  readonly text: string
  #line: string
  /** The part of the line that `text` contains. */
  #start: number
  #end: number
  #placeholder: string
  /** The positions of the markers in `text`; each is one character longer in the line. */
  #markers: number[] = []
  #base = 0
  #pieces: Piece[] = []

  constructor(line: string) {
    ;[this.#start, this.#end] = markedWords(line)
    this.#line = line
    this.#placeholder = unusedCharacter(line)
    this.text = line
      .slice(this.#start, this.#end)
      .replaceAll('\0', '\ufffd')
      .replace(HIGHLIGHT_MARKER, (_, offset) => {
        this.#markers.push(offset - this.#markers.length)
        return this.#placeholder
      })
  }

  read({ nodes, base }: ParsedLine): Piece[] {
    this.#base = base
    for (const node of nodes) this.#walk(node, [])
    return [
      ...plainPiece(this.#line, 0, this.#start),
      ...applyHighlights(this.#pieces),
      ...plainPiece(this.#line, this.#end, this.#line.length),
    ]
  }

  #walk(node: MarkdownNode, marks: readonly Mark[]): void {
    const start = startOf(node) - this.#base
    const end = endOf(node) - this.#base
    const first = this.#pieces.length
    if (node.type === 'text') {
      this.#pushText(node.value, start, end, marks)
    } else if (node.type === 'inlineCode') {
      this.#pushCode(node.value, start)
    } else if ('children' in node) {
      const added = this.#markOf(node)
      const isRefused = node.type === 'link' && !added.length
      let at = start
      for (const child of node.children) {
        if (isRefused) this.#pushSource(at, startOf(child) - this.#base, marks, isRefused)
        this.#walk(child, [...marks, ...added])
        at = endOf(child) - this.#base
      }
      if (isRefused) this.#pushSource(at, end, marks, isRefused)
    } else {
      this.#pushSource(start, end, marks)
    }
    if (this.#pieces.length === first) return
    // Delimiters belong to the first and the last character between them.
    if (node.type === 'text' || node.type === 'paragraph') return
    this.#pieces[first]!.from = this.#offset(start)
    this.#pieces.at(-1)!.to = this.#offset(end)
  }

  #markOf(node: MarkdownNode): Mark[] {
    if (node.type === 'strong') return [{ type: 'bold' }]
    if (node.type === 'emphasis') return [{ type: 'italic' }]
    const href = node.type === 'link' ? safeHref(node.url.replaceAll(this.#placeholder, '==')) : null
    return href === null ? [] : [{ type: 'link', attrs: { href } }]
  }

  #pushSource(start: number, end: number, marks: readonly Mark[], isRefused = false): void {
    for (let index = start; index < end; index++) {
      this.#push(this.text[index]!, marks, index)
      this.#pieces.at(-1)!.isRefused = isRefused
    }
  }

  #pushText(value: string, start: number, end: number, marks: readonly Mark[]): void {
    // Only text with escapes has to be searched character by character.
    const parts = value.length === end - start ? this.#aroundMarkers(value) : value
    let from = start
    for (const part of parts) {
      const found = this.text.indexOf(part, from)
      const at = found < 0 || found >= end ? from : found
      this.#push(part, marks, at, from)
      from = at + part.length
    }
  }

  #aroundMarkers(text: string): string[] {
    const parts = text.split(this.#placeholder).flatMap(part => [this.#placeholder, part])
    return parts.slice(1).filter(part => part !== '')
  }

  #pushCode(value: string, start: number): void {
    let opened = start
    while (this.text[opened] === '`') opened++
    const first = Math.max(this.text.indexOf(value, opened), start)
    for (let index = first; index < first + value.length; index++) {
      const at = this.#offset(index)
      const text = this.text[index] === this.#placeholder ? '==' : this.text[index]!
      this.#pieces.push({ text, marks: CODE, at, from: at, to: at + text.length })
    }
  }

  /** `from` is where its source begins, when that isn't the text itself. */
  #push(text: string, marks: readonly Mark[], index: number, from = index): void {
    const isMarker = text === this.#placeholder
    this.#pieces.push({
      text: isMarker ? '==' : text,
      isMarker,
      marks,
      at: this.#offset(index),
      from: this.#offset(from),
      to: this.#offset(index + text.length),
    })
  }

  /** The position in the line of a position in `text`. */
  #offset(index: number): number {
    let low = 0
    let high = this.#markers.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (this.#markers[middle]! < index) low = middle + 1
      else high = middle
    }
    return this.#start + index + low
  }
}

/** The part of a line from the first to the last word that may hold markup: only this part is parsed. */
function markedWords(line: string): [start: number, end: number] {
  const firstMark = line.search(MAY_BE_MARKUP)
  let lastMark = firstMark
  while (MAY_BE_MARKUP.test(line)) lastMark = MAY_BE_MARKUP.lastIndex - 1
  // The parser would drop spaces and tabs at both ends, and a byte order mark in front.
  const first = line.slice(0, firstMark + 1).search(/(?<= )[^ \t\ufeff][^ ]*$/)
  let end = `${line} `.indexOf(' ', lastMark)
  while (line[end - 1] === '\t') end--
  return [first < 0 ? line.search(/[^ \t\ufeff]/) : first, end]
}

/** Highlights the text between two markers that touch it, and removes those markers. */
function applyHighlights(pieces: readonly Piece[]): Piece[] {
  const paired = new Set<Piece>()
  let opened = -1
  for (const [index, marker] of pieces.entries()) {
    if (!marker.isMarker) continue
    const opener = pieces[opened]
    if (opener && index - opened > 1 && pieces[index - 1]!.text.at(-1)!.trim()) {
      const between = pieces.slice(opened + 1, index)
      for (const piece of between) if (piece.marks !== CODE) piece.marks = [...piece.marks, HIGHLIGHT]
      between[0]!.from = opener.from
      between.at(-1)!.to = marker.to
      paired.add(opener).add(marker)
      opened = -1
    } else if (pieces[index + 1]?.text.charAt(0).trim()) {
      opened = index
    }
  }
  return pieces.filter(piece => !paired.has(piece))
}

/** One of Unicode's 32 noncharacters that the line doesn't contain. */
function unusedCharacter(text: string): string {
  let code = 0xfdd0
  while (code < 0xfdef && text.includes(String.fromCharCode(code))) code++
  return String.fromCharCode(code)
}
