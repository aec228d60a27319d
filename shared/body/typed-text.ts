import { type BodyDocument, canonicalDoc, type Mark, type TextNode } from './document.ts'
import { findAddresses } from './find-addresses.ts'
import { InlineReader } from './inline-reader.ts'
import { safeHref } from './link-address.ts'
import { HEADING_LINE, inlineSource, LIST_LINE, markdownToDoc } from './markdown-reader.ts'

/**
 * The body for text from a plain field. Markdown is read where its signs can't mean anything else; any other line
 * shows what was typed. Addresses become links.
 */
export function typedDoc(text: string): BodyDocument {
  const lines = text.split(/\r\n|\r|\n/)
  const inline = new TypedLines()
  inline.readAhead(lines.map(line => inlineSource(line).text))
  const textBlock = (line: string) => {
    const [, signs, heading] = HEADING_LINE.exec(line) ?? []
    // “# of guests” is a number.
    return signs && heading?.trim() && !heading.startsWith('of ')
      ? { type: 'heading', attrs: { level: signs.length }, content: inline.read(heading) }
      : { type: 'paragraph', content: inline.read(line) }
  }
  const content: unknown[] = []
  let items: string[] = []
  for (const line of [...lines, null]) {
    if (line !== null && LIST_LINE.test(line)) {
      items.push(line)
      continue
    }
    if (isList(items)) content.push(...markdownToDoc(items.join('\n'), `l${content.length}-`, inline).content)
    else content.push(...items.map(textBlock))
    if (line !== null) content.push(textBlock(line))
    items = []
  }
  return canonicalDoc({ type: 'doc', content })
}

/**
 * Whether lines with markers are a list: several, with the same bullet or with the numbers that a list shows.
 * A single one may be a signature, and before a number the marker is a sign ("- 20000") or a date ("1. 5.").
 */
function isList(lines: readonly string[]): boolean {
  const bullet = /^[-*]/.exec(lines[0] ?? '')?.[0]
  return (
    lines.length > 1 &&
    lines.every((line, index) => {
      const [, indent, marker, text = ''] = LIST_LINE.exec(line)!
      const isNext = bullet ? marker === bullet : `${indent}${marker}` === `${index + 1}.`
      return isNext && /^\*{0,2}[^\s\d\p{Sc}*+-]/u.test(text)
    })
  )
}

const LINK = /(?<![!\\])\[(?!\s*\])(?<label>[^[\]`]+)\]\((?<href>(?:[^\s()]|\([^\s()]*\))+)\)/
const CODE = /`(?!\s)(?<code>[^`]+)(?<!\s)`/
/** Words may begin with a sign such as ✅, ※ or 「. Those of ASCII may be code: `**.ts`. */
const BOLD =
  /\*\*(?=["'([]*(?:[A-Za-z\d]|[^\s\p{ASCII}]))(?<bold>[^*]+(?:\*(?!\*)[^*]+\*(?!\*)[^*]*)*)(?<![\s\\,])\*\*/u
/** Numbers may be factors, or a part of a password. In `(*필수) 이름 (선택*)`, the asterisks are footnotes. */
const ITALIC = /\*(?=["'“‘([]*[A-Za-z가-힣])(?![^*(]*\))(?<italic>[^*\d]+)(?<![\s\\,])\*/

/**
 * Signs count only around whole words: `p*ss*w0rd`, `*최종*.hwp` and 가격* keep theirs. Korean particles may follow
 * directly.
 */
const markup = (...signs: RegExp[]) =>
  new RegExp(
    `${LINK.source}|(?<![^\\s([“‘"'])(?:${signs.map(({ source }) => source).join('|')})(?!(?![가-힣])[\\p{L}\\p{N}*]|\\.\\p{L})`,
    'gu',
  )
const MARKUP = markup(CODE, BOLD, ITALIC)
const WITHOUT_ITALIC = markup(CODE, BOLD)

function readLine(line: string, marks: readonly Mark[] = []): TextNode[] {
  const read: TextNode[][] = []
  let end = 0
  // If an asterisk is left over, the others are no markup, either: `*는 필수: 이름*, 전화*`.
  const signs = line.replace(MARKUP, '').includes('*') ? WITHOUT_ITALIC : MARKUP
  for (const { 0: source, index, groups } of line.matchAll(signs)) {
    const { code, label, href = '', bold, italic } = groups!
    if (label && safeHref(href) === null) continue
    read.push(withLinks(line.slice(end, index), marks))
    if (code) read.push([{ type: 'text', text: code, marks: [{ type: 'code' }] }])
    else if (label) read.push(readLine(label, [...marks, { type: 'link', attrs: { href } }]))
    else read.push(readLine((bold ?? italic)!, [...marks, { type: bold ? 'bold' : 'italic' }]))
    end = index + source.length
  }
  return [...read.flat(), ...withLinks(line.slice(end), marks)]
}

function withLinks(line: string, marks: readonly Mark[]): TextNode[] {
  const run: TextNode[] = []
  let end = 0
  for (const { start, text, href } of findAddresses(line)) {
    run.push({ type: 'text', text: line.slice(end, start), marks })
    run.push({ type: 'text', text, marks: [{ type: 'link', attrs: { href } }, ...marks] })
    end = start + text.length
  }
  return [...run, { type: 'text', text: line.slice(end), marks }]
}

/** A line that is plain text in the stored copy, because of a budget, must be plain here: the body might not be stored. */
class TypedLines extends InlineReader {
  override read(line: string): readonly TextNode[] {
    const copied = super.read(line)
    return this.skipped(line) ? copied : readLine(line)
  }
}
