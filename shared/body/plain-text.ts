import { type BodyRow, decodeBody } from './decode.ts'
import { type BodyDocument, blockText, type Heading, type Paragraph, textBlocks } from './document.ts'

/** One line for each paragraph, heading and list item, without markers, indentation or marks. */
export const docToPlain = (doc: BodyDocument): string => textBlocks(doc).map(blockText).join('\n').trimEnd()

export const plainBody = (row: BodyRow): string => docToPlain(decodeBody(row).doc)

/** The lines that aren't blank. */
export const plainLines = (doc: BodyDocument): string[] =>
  textBlocks(doc).flatMap(block => blockText(block).trim() || [])

export const firstPlainLine = (row: BodyRow): string | null => plainLines(decodeBody(row).doc)[0] ?? null

/** Plain text in which the address of a link follows its text, unless the text is the address. */
export const docToPlainWithLinks = (doc: BodyDocument): string =>
  textBlocks(doc).map(textWithLinks).join('\n').trimEnd()

/** The addresses a body links to, in order, repeats included. */
export const bodyLinks = (doc: BodyDocument): string[] =>
  textBlocks(doc).flatMap(block => (block.content ?? []).flatMap(node => linkOf(node) ?? []))

function textWithLinks({ content = [] }: Paragraph | Heading): string {
  let text = ''
  for (const [index, node] of content.entries()) {
    const address = linkOf(node)
    text += node.text
    if (address && address !== node.text && address !== linkOf(content[index + 1])) text += ` (${address})`
  }
  return text
}

function linkOf(node: NonNullable<Paragraph['content']>[number] | undefined): string | undefined {
  const first = node?.marks?.[0]
  return first?.type === 'link' ? first.attrs.href : undefined
}
