import { appendText, type BodyDocument, canonicalDoc, type TextNode } from './document.ts'
import { findAddresses } from './find-addresses.ts'
import { InlineReader } from './inline-reader.ts'
import { LIST_LINE, markdownToDoc } from './markdown-reader.ts'

/**
 * The body for text from a plain field. It shows the same lines, since nothing in them is markup: only addresses
 * become links, and what plainly is a list becomes one.
 */
export function typedDoc(text: string): BodyDocument {
  const content: unknown[] = []
  let items: string[] = []
  for (const line of [...text.split(/\r\n|\r|\n/), null]) {
    if (line !== null && LIST_LINE.test(line)) {
      items.push(line)
      continue
    }
    if (isList(items)) content.push(...markdownToDoc(items.join('\n'), `l${content.length}-`, typed).content)
    else content.push(...items.map(paragraph))
    if (line !== null) content.push(paragraph(line))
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
      return isNext && /^[^\s\d\p{Sc}*+-]/u.test(text)
    })
  )
}

const paragraph = (line: string) => ({ type: 'paragraph', content: withLinks(line) })

function withLinks(line: string): TextNode[] {
  const run: TextNode[] = []
  let end = 0
  for (const { start, text, href } of findAddresses(line)) {
    appendText(run, line.slice(end, start), [])
    appendText(run, text, [{ type: 'link', attrs: { href } }])
    end = start + text.length
  }
  appendText(run, line.slice(end), [])
  return run
}

class TypedLines extends InlineReader {
  override readonly read = withLinks
  override readAhead(): void {}
}
const typed = new TypedLines()
