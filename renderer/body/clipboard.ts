import { Fragment, type ResolvedPos, Slice } from '@tiptap/pm/model'

/** Plain text line by line, empty lines included; in a list, each line that says something is an item. */
export function pastedText(text: string, $at: ResolvedPos): Slice {
  const { schema } = $at.doc.type
  const lines = text
    .split(/\r\n|\r|\n/)
    .map(line => schema.node('paragraph', null, line ? schema.text(line, $at.marks()) : []))
  const inList = $at.depth > 1 && lines.length > 1
  const blocks = inList
    ? lines.filter(line => line.childCount).map(line => schema.node('listItem', null, line))
    : lines
  return Slice.maxOpen(Fragment.from(blocks))
}

/** What other apps get as plain text: one line for each line. */
export const copiedText = ({ content }: Slice): string => content.textBetween(0, content.size, '\n')

/** Page content as the editor can take it over: a line that a page breaks inside a block becomes a block. */
export function pastedHtml(html: string): string {
  // What was copied from a body already has the right form.
  if (html.includes('data-pm-slice')) return html
  const page = new DOMParser().parseFromString(html, 'text/html')
  const content = page.body
  // Text that stands in no block gets one, so that it can be split as well.
  const text = page.createElement('div')
  text.append(...content.childNodes)
  content.append(text)

  for (const heading of content.querySelectorAll('li :is(h1, h2, h3, h4, h5, h6)')) {
    const paragraph = page.createElement('p')
    paragraph.append(...heading.childNodes)
    heading.replaceWith(paragraph)
  }
  // A browser ignores line breaks in an address; in the copy they would tear a line apart.
  for (const link of content.querySelectorAll('a[href]')) {
    link.setAttribute(
      'href',
      link
        .getAttribute('href')!
        .replace(/[\t\r\n]/g, '')
        .trim(),
    )
  }
  for (const cell of content.querySelectorAll('td, th')) cell.append(' ')
  for (const code of content.querySelectorAll('pre')) breakLines(code)
  // From the last one, so that each break moves only its own line.
  for (const lineBreak of [...content.querySelectorAll('br')].reverse()) splitBlock(lineBreak)
  return content.innerHTML
}

function breakLines(code: Element) {
  const page = code.ownerDocument
  const texts = page.createTreeWalker(code, NodeFilter.SHOW_TEXT)
  const found: Text[] = []
  while (texts.nextNode()) found.push(texts.currentNode as Text)
  for (const text of found) {
    const lines = text.data.split('\n')
    text.replaceWith(...lines.flatMap((line, index) => (index ? [page.createElement('br'), line] : [line])))
  }
}

function splitBlock(lineBreak: Element) {
  // An item and a cell are one line.
  if (lineBreak.closest('li, td, th')) {
    lineBreak.replaceWith(' ')
    return
  }
  const block = lineBreak.closest('p, h1, h2, h3, h4, h5, h6, pre, div')!
  const rest = lineBreak.ownerDocument.createRange()
  rest.setStartAfter(lineBreak)
  rest.setEndAfter(block.lastChild!)
  const next = block.cloneNode() as Element
  next.append(rest.extractContents())
  lineBreak.remove()
  if (next.textContent.trim()) block.after(next)
}
