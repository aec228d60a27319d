import { fromMarkdown, type Options } from 'mdast-util-from-markdown'
import { gfmAutolinkLiteralFromMarkdown } from 'mdast-util-gfm-autolink-literal'
import { gfmAutolinkLiteral } from 'micromark-extension-gfm-autolink-literal'

export type MarkdownNode = ReturnType<typeof fromMarkdown>['children'][number]

/** The nodes of one line. Their positions count from the start of a longer text, in which the line begins at `base`. */
export interface ParsedLine {
  readonly nodes: readonly MarkdownNode[]
  readonly base: number
}

/** Parses lines of inline markdown in one call, as paragraphs of one text: no markup reaches from one to the next. */
export function parseLines(lines: readonly string[]): ParsedLine[] {
  const { children } = fromMarkdown(lines.join(BETWEEN), options)
  let base = 0
  return lines.map(line => {
    const end = base + line.length
    const parsed = { nodes: children.filter(node => startOf(node) >= base && startOf(node) < end), base }
    base = end + BETWEEN.length
    return parsed
  })
}

export const startOf = (node: MarkdownNode): number => node.position!.start.offset!
export const endOf = (node: MarkdownNode): number => node.position!.end.offset!

const BETWEEN = '\n\n'

const LEFT_OUT = [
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
]

const options: Options = {
  extensions: [{ disable: { null: LEFT_OUT } }, gfmAutolinkLiteral()],
  // Its transforms would look for addresses once more, in unescaped text, and leave nodes without positions.
  mdastExtensions: [{ ...gfmAutolinkLiteralFromMarkdown(), transforms: [] }],
}
