import { parse, postprocess, preprocess } from 'micromark'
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

// Made once: putting the constructs together takes longer than reading a line with them.
const parser = parse({
  extensions: [
    { disable: { null: ['htmlText', 'characterReference', 'hardBreakEscape'] } },
    gfmAutolinkLiteral(),
  ],
})
const LINE_START = { line: 1, column: 1, offset: 0, _index: 0, _bufferIndex: -1 }

type Token = ReturnType<typeof postprocess>[number][1]

/** What stands in front of the text of an address that links itself. */
const AUTOLINKS: { [token in Token['type']]?: string } = {
  autolinkProtocol: '',
  autolinkEmail: 'mailto:',
  literalAutolinkHttp: '',
  literalAutolinkWww: 'http://',
  literalAutolinkEmail: 'mailto:',
}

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
  #marks = NO_MARKS
  /** The marked runs around the present place: where each began, and the marks outside it. */
  #open: { first: number; outside: readonly Mark[] }[] = []
  #address = ''

  constructor(core: string, start: number) {
    this.#start = start
    this.#placeholder = unusedCharacter(core)
    this.#text = core.replaceAll('\0', '\ufffd').replace(HIGHLIGHT_MARKER, (_, offset) => {
      this.#markers.push(offset - this.#markers.length)
      return this.#placeholder
    })
  }

  read(): LineChar[] {
    const events = postprocess(parser.text(LINE_START).write(preprocess()(this.#text, undefined, true)))
    // Stands for a token whose inside isn't read any further.
    let whole: Token | null = null
    for (const [kind, token] of events) {
      if (whole) {
        if (kind === 'exit' && token === whole) whole = null
      } else if (kind === 'exit') {
        this.#exit(token)
      } else if (this.#enter(token)) {
        whole = token
      }
    }
    return this.#markers.length ? this.#pairHighlights() : this.#chars
  }

  /** True when all of the token has been read. */
  #enter(token: Token): boolean {
    const start = token.start.offset
    const end = token.end.offset
    const prefix = AUTOLINKS[token.type]
    if (prefix !== undefined) this.#address = prefix + this.#text.slice(start, end)
    switch (token.type) {
      case 'strong':
        this.#mark([...this.#marks, { type: 'bold' }])
        return false
      case 'emphasis':
        this.#mark([...this.#marks, { type: 'italic' }])
        return false
      case 'codeText':
        this.#mark([{ type: 'code' }])
        return false
      case 'link':
      case 'autolink':
      case 'literalAutolink':
        // Its address is known at its end; until then its text only needs marks of its own.
        this.#mark([...this.#marks])
        return false
      case 'resourceDestinationString':
        this.#address = this.#text.slice(start, end).replace(/\\([!-/:-@[-`{-~])/g, '$1')
        return true
      case 'characterEscapeValue':
        this.#push(this.#text[start]!, start, start - 1)
        return true
      case 'codeTextData':
        this.#pushCode(start, end)
        return true
      case 'image':
        for (let at = start; at < end; at++) this.#push(this.#text[at]!, at)
        return true
      case 'data':
      case 'autolinkProtocol':
      case 'autolinkEmail':
      case 'literalAutolinkHttp':
      case 'literalAutolinkWww':
      case 'literalAutolinkEmail':
        this.#pushText(start, end)
        return true
      default:
        return token.type === 'resourceTitle'
    }
  }

  #exit(token: Token): void {
    const isLink = token.type === 'link' || token.type === 'autolink' || token.type === 'literalAutolink'
    if (!isLink && token.type !== 'strong' && token.type !== 'emphasis' && token.type !== 'codeText') return
    const { first, outside } = this.#open.pop()!
    this.#marks = outside
    if (this.#chars.length === first) return
    const href = isLink ? safeHref(this.#address.replaceAll(this.#placeholder, '==')) : null
    // In front, so that a link inside this one keeps its own address.
    if (href !== null)
      this.#addMark(first, this.#chars.length, marks => [{ type: 'link', attrs: { href } }, ...marks])
    this.#chars[first] = { ...this.#chars[first]!, from: this.#offset(token.start.offset) }
    this.#chars.push({ ...this.#chars.pop()!, to: this.#offset(token.end.offset) })
  }

  #mark(marks: readonly Mark[]): void {
    this.#open.push({ first: this.#chars.length, outside: this.#marks })
    this.#marks = marks
  }

  #addMark(first: number, end: number, add: (marks: readonly Mark[]) => readonly Mark[]): void {
    // Characters of one run share their marks, so that the run is read as one.
    const added = new Map<readonly Mark[], readonly Mark[]>()
    for (let index = first; index < end; index++) {
      const char = this.#chars[index]!
      if (char.marks[0]?.type === 'code') continue
      if (!added.has(char.marks)) added.set(char.marks, add(char.marks))
      this.#chars[index] = { ...char, marks: added.get(char.marks)! }
    }
  }

  #pushText(start: number, end: number): void {
    for (const char of this.#text.slice(start, end)) {
      this.#push(char, start)
      start += char.length
    }
  }

  #pushCode(start: number, end: number): void {
    for (let index = start; index < end; index++) {
      if (this.#text[index] !== this.#placeholder) {
        this.#push(this.#text[index]!, index)
        continue
      }
      const at = this.#offset(index)
      this.#chars.push({ char: '=', marks: this.#marks, at, from: at, to: at + 1 })
      this.#chars.push({ char: '=', marks: this.#marks, at: at + 1, from: at + 1, to: at + 2 })
    }
  }

  /** `from` is where its source begins, when that isn't the character itself. */
  #push(char: string, index: number, from = index): void {
    const at = this.#offset(index)
    this.#chars.push({
      char,
      marks: this.#marks,
      at,
      from: from === index ? at : this.#offset(from),
      to: this.#offset(index + char.length),
    })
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
    this.#addMark(opener + 1, closer, marks => [...marks, HIGHLIGHT])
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
