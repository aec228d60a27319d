import { Extension, markInputRule } from '@tiptap/core'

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

/** Formats text as it is typed. The marks' own rules would also take the signs in "5 * 3 m, 4 * 6 m". */
export const ShortForms = Extension.create({
  name: 'shortForms',
  addInputRules() {
    const { marks } = this.editor.schema
    return SIGNS.map(([mark, sign]) => markInputRule({ find: between(sign), type: marks[mark]! }))
  },
})
