import type { RootContent } from 'mdast'
import { fromMarkdown } from 'mdast-util-from-markdown'
import { gfmAutolinkLiteralFromMarkdown } from 'mdast-util-gfm-autolink-literal'
import { gfmAutolinkLiteral } from 'micromark-extension-gfm-autolink-literal'
import { appendText, canonicalMarks, type Mark, type TextNode } from './document.ts'
import { safeHref } from './link-address.ts'

/** One visible character of a line of markdown, and the stretch of source it stands for. */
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
  // The parser drops spaces, tabs and a byte order mark in front of its text.
  const start = line.search(/[^ \t\ufeff]/)
  if (start < 0) return plainChars(line, 0, line.length)
  let end = line.length
  while (line[end - 1] === ' ' || line[end - 1] === '\t') end--
  const core = line.slice(start, end)
  return [
    ...plainChars(line, 0, start),
    ...(isPlain(core) ? plainChars(line, start, end) : new LineParser(core, start).read()),
    ...plainChars(line, end, line.length),
  ]
}

export function parseInlineLine(line: string): TextNode[] {
  const run: TextNode[] = []
  if (isPlain(line)) {
    appendText(run, line, [])
    return run
  }
  const chars = inlineChars(line)
  for (let index = 0; index < chars.length; ) {
    const { marks } = chars[index]!
    let text = ''
    while (chars[index]?.marks === marks) text += chars[index++]!.char
    appendText(run, text.replace(/[\r\n]/g, ' '), canonicalMarks(marks))
  }
  return run
}

/** Text without any character that could open markup or a link: most lines, which need no parser. */
const isPlain = (text: string) => !/[\\`*_[<@\0\r\n]|==|:\/\/|www\./i.test(text)

const NO_MARKS: readonly Mark[] = []
const HIGHLIGHT: Mark = { type: 'highlight', attrs: { color: 'yellow' } }
const HIGHLIGHT_MARKER = /(?<![\\=])==(?!=)/g

function plainChars(line: string, start: number, end: number): LineChar[] {
  const chars: LineChar[] = []
  for (let at = start; at < end; ) {
    const char = String.fromCodePoint(line.codePointAt(at)!)
    chars.push({ char, marks: NO_MARKS, at, from: at, to: at + char.length })
    at += char.length
  }
  return chars
}

const autolinks = { ...gfmAutolinkLiteralFromMarkdown(), transforms: [] }
const syntax = [
  {
    disable: {
      null: [
        'blockQuote',
        'codeFenced',
        'codeIndented',
        'definition',
        'headingAtx',
        'htmlFlow',
        'htmlText',
        'list',
        'setextUnderline',
        'thematicBreak',
        'characterReference',
        'hardBreakEscape',
      ],
    },
  },
  gfmAutolinkLiteral(),
]

/**
 * Reads one line with the markdown parser. The parser doesn't know highlights: each marker goes through it as
 * one placeholder character, and the pairs are found afterwards.
 */
class LineParser {
  #start: number
  #placeholder: string
  #text: string
  /** Where the markers stand in the parsed text; each is one character longer in the source. */
  #markers: number[] = []
  #chars: LineChar[] = []

  constructor(core: string, start: number) {
    this.#start = start
    this.#placeholder = unusedCharacter(core)
    this.#text = core.replaceAll('\0', '\ufffd').replace(HIGHLIGHT_MARKER, (_, offset) => {
      this.#markers.push(offset - this.#markers.length)
      return this.#placeholder
    })
  }

  read(): LineChar[] {
    const tree = fromMarkdown(this.#text, { extensions: syntax, mdastExtensions: [autolinks] })
    this.#walkAll(tree.children, NO_MARKS)
    return this.#markers.length ? this.#pairHighlights() : this.#chars
  }

  #walk(node: RootContent, marks: readonly Mark[]): void {
    const start = node.position!.start.offset!
    const end = node.position!.end.offset!
    const first = this.#chars.length
    switch (node.type) {
      case 'paragraph':
        this.#walkAll(node.children, marks)
        return
      case 'text':
        this.#pushText(node.value, start, end, marks)
        return
      case 'strong':
        this.#walkAll(node.children, [...marks, { type: 'bold' }])
        break
      case 'emphasis':
        this.#walkAll(node.children, [...marks, { type: 'italic' }])
        break
      case 'inlineCode':
        this.#pushCode(node.value, start)
        break
      case 'link': {
        const href = safeHref(node.url.replaceAll(this.#placeholder, '=='))
        this.#walkAll(node.children, href === null ? marks : [...marks, { type: 'link', attrs: { href } }])
        break
      }
      default:
        for (let index = start; index < end; index++)
          this.#push(this.#text[index]!, marks, index, index, index + 1)
        return
    }
    if (this.#chars.length === first) return
    this.#chars[first] = { ...this.#chars[first]!, from: this.#offset(start) }
    this.#chars.push({ ...this.#chars.pop()!, to: this.#offset(end) })
  }

  #walkAll(nodes: readonly RootContent[], marks: readonly Mark[]): void {
    for (const node of nodes) this.#walk(node, marks)
  }

  #pushText(value: string, start: number, end: number, marks: readonly Mark[]): void {
    let searched = start
    for (const char of value) {
      let at = this.#text.indexOf(char, searched)
      if (at < 0 || at >= end) at = searched
      this.#push(char, marks, at, searched, at + char.length)
      searched = at + char.length
    }
  }

  #pushCode(value: string, start: number): void {
    let opened = start
    while (this.#text[opened] === '`') opened++
    const marks: readonly Mark[] = [{ type: 'code' }]
    const first = this.#text.indexOf(value, opened)
    for (let index = first; index < first + value.length; index++) {
      const at = this.#offset(index)
      if (this.#text[index] === this.#placeholder) {
        this.#chars.push({ char: '=', marks, at, from: at, to: at + 1 })
        this.#chars.push({ char: '=', marks, at: at + 1, from: at + 1, to: at + 2 })
      } else {
        this.#push(this.#text[index]!, marks, index, index, index + 1)
      }
    }
  }

  #push(char: string, marks: readonly Mark[], at: number, from: number, to: number): void {
    this.#chars.push({ char, marks, at: this.#offset(at), from: this.#offset(from), to: this.#offset(to) })
  }

  /** Where a place in the parsed text stands in the line. */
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

  #pairHighlights(): LineChar[] {
    const chars = this.#chars
    const paired = new Set<number>()
    let opener = -1
    for (const [index, { char }] of chars.entries()) {
      if (char !== this.#placeholder) continue
      if (opener >= 0 && index - opener > 1 && !isSpace(chars[index - 1]!)) {
        this.#highlight(opener, index)
        paired.add(opener).add(index)
        opener = -1
      } else if (index + 1 < chars.length && !isSpace(chars[index + 1]!)) {
        opener = index
      }
    }
    return chars
      .filter((_, index) => !paired.has(index))
      .map(char => (char.char === this.#placeholder ? { ...char, char: '==' } : char))
  }

  #highlight(opener: number, closer: number): void {
    const chars = this.#chars
    // Characters of one run share their marks, so that the run is read as one.
    const highlighted = new Map<readonly Mark[], readonly Mark[]>()
    for (let index = opener + 1; index < closer; index++) {
      const { marks } = chars[index]!
      if (marks[0]?.type === 'code') continue
      if (!highlighted.has(marks)) highlighted.set(marks, [...marks, HIGHLIGHT])
      chars[index] = { ...chars[index]!, marks: highlighted.get(marks)! }
    }
    chars[opener + 1] = { ...chars[opener + 1]!, from: chars[opener]!.from }
    chars[closer - 1] = { ...chars[closer - 1]!, to: chars[closer]!.to }
  }
}

const isSpace = ({ char }: LineChar) => char.trim() === ''

/** One of the 32 characters that Unicode keeps free for uses like this, and that the line doesn't hold. */
function unusedCharacter(text: string): string {
  let code = 0xfdd0
  while (code < 0xfdef && text.includes(String.fromCharCode(code))) code++
  return String.fromCharCode(code)
}
