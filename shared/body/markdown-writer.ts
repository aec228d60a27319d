import {
  appendText,
  type Block,
  type BodyDocument,
  hasCode,
  isBlank,
  isList,
  type List,
  MARK_ORDER,
  type Mark,
  sameMark,
  sameMarks,
  type TextNode,
  textBlocks,
} from './document.ts'
import { InlineReader } from './inline-reader.ts'
import { HEADING_LINE, LIST_LINE } from './markdown-reader.ts'

/**
 * The markdown copy of a document: one line for each paragraph, heading and list item. Its hash is stored, so
 * the same document must give the same bytes on every device.
 */
export function docToMarkdown(doc: BodyDocument, reader = new InlineReader()): string {
  reader.readAhead(textBlocks(doc).map(({ content = [] }) => inlineMarkdown(content, 0)))
  return copyOf(doc.content, reader)
}

/** The copy of a document that holds this block alone. */
export const blockMarkdown = (block: Block, reader = new InlineReader()): string => copyOf([block], reader)

function copyOf(blocks: readonly Block[], reader: InlineReader): string {
  const lines: string[] = []
  for (const block of blocks) blockLines(block, lines, reader)
  return lines.join('\n').trimEnd()
}

function blockLines(block: Block, lines: string[], reader: InlineReader): void {
  if (isList(block)) {
    listLines(block, '', lines, reader)
    return
  }
  const text = inlineLine(block.content ?? [], reader)
  lines.push(block.type === 'paragraph' ? guardParagraph(text) : marked('#'.repeat(block.attrs.level), text))
}

function listLines(list: List, indent: string, lines: string[], reader: InlineReader): void {
  for (const [index, item] of list.content.entries()) {
    const marker = list.type === 'bulletList' ? '-' : `${list.attrs.start + index}.`
    const [paragraph, ...nested] = item.content
    lines.push(indent + marked(marker, inlineLine(paragraph.content ?? [], reader)))
    for (const child of nested) listLines(child, indent + ' '.repeat(marker.length + 1), lines, reader)
  }
}

const marked = (marker: string, text: string) => (text ? `${marker} ${text}` : marker)

/** Keeps a paragraph that looks like a heading or a list item from being read as one. */
function guardParagraph(text: string): string {
  if (HEADING_LINE.test(text)) return `\\${text}`
  const item = LIST_LINE.exec(text)
  if (!item) return text
  const end = item[1]!.length + item[2]!.length - 1
  return `${text.slice(0, end)}\\${text.slice(end)}`
}

/** Writes text unescaped where it reads back the same, so that plain copies stay plain. */
function inlineLine(nodes: readonly TextNode[], reader: InlineReader): string {
  const minimal = inlineMarkdown(nodes, 0)
  const read = reader.read(minimal)
  // The reader takes this line as plain text, so escapes would show as backslashes.
  if (reader.skipped(minimal)) return minimal
  // Earlier versions lose the brackets and the address of a refused link, so these are escaped.
  const same = !reader.refusedLink(minimal) && (sameNodes(read, nodes) || looseKey(read) === looseKey(nodes))
  return same ? minimal : inlineMarkdown(nodes, 1)
}

const sameNodes = (a: readonly TextNode[], b: readonly TextNode[]) =>
  a.length === b.length &&
  a.every(({ text, marks = [] }, index) => text === b[index]!.text && sameMarks(marks, b[index]!.marks ?? []))

const looseKey = (nodes: readonly TextNode[]) => JSON.stringify(looseNodes(nodes))

/** Text without the marks on its spaces, which a copy can't always show. */
export function looseNodes(nodes: readonly TextNode[]): TextNode[] {
  const run: TextNode[] = []
  for (const node of nodes) {
    if (!node.marks || hasCode(node)) {
      appendText(run, node.text, node.marks ?? [])
      continue
    }
    for (const part of node.text.split(/(\s+)/)) appendText(run, part, isBlank(part) ? [] : node.marks)
  }
  return run
}

const ESCAPE = /[\\`*_[\]<>!=]/g
const DELIMITER = { bold: '**', italic: '*', highlight: '==' }

export function inlineMarkdown(nodes: readonly TextNode[], level: 0 | 1): string {
  if (level === 0 && nodes.length === 1 && !nodes[0]!.marks) return nodes[0]!.text
  const effective = nodes.map(node => (hasCode(node) || isBlank(node.text) ? [] : (node.marks ?? [])))
  const has = (index: number, mark: Mark) => effective[index]?.some(other => sameMark(other, mark)) ?? false
  const open: { mark: Mark; bare: boolean }[] = []
  // Spaces at the end wait in `gap`, since closing delimiters go in front of them.
  let out = ''
  let gap = ''

  function write(text: string) {
    const end = text.length - trailingGap(text)
    if (end === 0) {
      gap += text
    } else {
      out += gap + text.slice(0, end)
      gap = text.slice(end)
    }
  }

  function closeDownTo(count: number) {
    while (open.length > count) {
      const { mark, bare } = open.pop()!
      if (mark.type !== 'link') out += DELIMITER[mark.type as keyof typeof DELIMITER]
      else if (!bare) out += `](${destination(mark.attrs.href)})`
    }
  }

  /** A link whose text is its address is written as that text alone. */
  function isBare(mark: Mark, from: number, to: number) {
    if (mark.type !== 'link' || level !== 0) return false
    if (effective.slice(from, to).some(marks => marks.length > 1)) return false
    const text = nodes
      .slice(from, to)
      .map(node => node.text)
      .join('')
    return [text, `http://${text}`, `mailto:${text}`].includes(mark.attrs.href)
  }

  for (const [index, node] of nodes.entries()) {
    const ended = open.findIndex(({ mark }) => !has(index, mark))
    if (ended >= 0) closeDownTo(ended)

    const opening = effective[index]!.filter(mark => !open.some(other => sameMark(other.mark, mark)))
      .map(mark => {
        let reach = index
        while (has(reach, mark)) reach++
        return { mark, reach }
      })
      .sort((a, b) => b.reach - a.reach || MARK_ORDER.indexOf(a.mark.type) - MARK_ORDER.indexOf(b.mark.type))

    let { text } = node
    if (opening.length) {
      const start = text.search(/[^ \t]/)
      write(text.slice(0, start))
      text = text.slice(start)
    }
    for (const { mark, reach } of opening) {
      const bare = isBare(mark, index, reach)
      if (mark.type !== 'link') write(DELIMITER[mark.type as keyof typeof DELIMITER])
      else if (!bare) write('[')
      open.push({ mark, bare })
    }
    if (hasCode(node)) write(codeSpan(text))
    else write(level ? text.replace(ESCAPE, '\\$&') : text)
  }
  closeDownTo(0)
  return out + gap
}

function trailingGap(text: string): number {
  let length = 0
  while (length < text.length && ' \t'.includes(text[text.length - 1 - length]!)) length++
  return length
}

const destination = (address: string) =>
  /[\s<>()]/.test(address) ? `<${address.replaceAll('<', '%3C').replaceAll('>', '%3E')}>` : address

export function codeSpan(text: string): string {
  let fence = '`'
  for (const [run] of text.matchAll(/`+/g)) if (run.length >= fence.length) fence = `${run}\``
  const padded =
    text.startsWith('`') ||
    text.endsWith('`') ||
    (text.startsWith(' ') && text.endsWith(' ') && !isBlank(text))
  const space = padded ? ' ' : ''
  return fence + space + text + space + fence
}
