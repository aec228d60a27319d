import { Extension, InputRule, markInputRule } from '@tiptap/core'

/** The signs that format the words typed between them. */
const SIGNS: [mark: string, sign: string][] = [
  ['bold', '**'],
  ['bold', '__'],
  ['italic', '*'],
  ['italic', '_'],
  ['highlight', '=='],
]

function between(sign: string): RegExp {
  const [char] = sign
  const signs = `[${char}]{${sign.length}}`
  // Without a letter or digit it may be a face: *^^*
  const word = `(?=[^${char}]*[\\p{L}\\p{N}])`
  return new RegExp(`(?<=^|\\s)${signs}(?!\\s)${word}([^${char}]*[^\\s${char}])${signs}$`, 'u')
}

/** Many people type the number or the dash of each item themselves. The list already shows it. */
const repeatedMarker = new InputRule({
  find: /^(?:[-*]|([1-9]\d{0,2})\.) $/,
  handler({ state, range, match: [, number] }) {
    const $line = state.doc.resolve(range.from)
    if ($line.depth < 3) return null
    const { type, attrs } = $line.node(-2)
    const shown = type.name === 'orderedList' ? String(attrs.start + $line.index(-2)) : undefined
    if (number !== shown) return null
    state.tr.delete(range.from, range.to)
  },
})

/** Formats text as it is typed. The marks' own rules would also take the signs in "5 * 3 m, 4 * 6 m". */
export const ShortForms = Extension.create({
  name: 'shortForms',
  addInputRules() {
    const { marks } = this.editor.schema
    const formats = SIGNS.map(([mark, sign]) => markInputRule({ find: between(sign), type: marks[mark]! }))
    return [...formats, repeatedMarker]
  },
})
