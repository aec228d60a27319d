import { Extension, InputRule, markInputRule, textblockTypeInputRule } from '@tiptap/core'
import { Plugin, type Transaction } from '@tiptap/pm/state'

/** The signs that format the words typed between them. */
const SIGNS: [mark: string, sign: string][] = [
  ['bold', '**'],
  ['bold', '__'],
  ['italic', '*'],
  ['italic', '_'],
  ['highlight', '=='],
  ['code', '`'],
]

function between(sign: string): RegExp {
  const [char] = sign
  const signs = `[${char}]{${sign.length}}`
  // Without a letter or digit it may be a face: *^^*
  const word = char === '`' ? '' : `(?=[^${char}]*[\\p{L}\\p{N}])`
  const edge = char === '`' ? '(?<![\\p{L}\\p{N}`])' : '(?<=^|\\s)'
  return new RegExp(`${edge}${signs}(?!\\s)${word}([^${char}]*[^\\s${char}])${signs}$`, 'u')
}

/** Many people type the number or the dash of each item themselves. The list already shows it. */
const repeatedMarker = new InputRule({
  find: /^(?:[-*]|([1-9]\d{0,2})\.) (\d{1,2}\.\d)?$/,
  handler({ state, range, match: [, number, decimal = ''] }) {
    const $line = state.doc.resolve(range.from)
    if ($line.depth < 3) return null
    const { type, attrs } = $line.node(-2)
    const shown = type.name === 'orderedList' ? String(attrs.start + $line.index(-2)) : undefined
    if (number !== shown) return null
    state.tr.delete(range.from, range.to - decimal.length)
  },
})

/**
 * A line up to the sign that changed it, a line break, and what was typed since: a closing sign in the middle of a word,
 * as in `__init__.py` or 4*6, or a date such as 1. 5. Korean particles may follow a word directly.
 */
const MISREAD = /[_=]\n\.?\w$|\*\n\d$|^\d{1,2}\.\s\n\d{1,2}\.$/

interface Reading {
  change: Transaction
  line: string
  /** What was typed since then. */
  from: number
  to: number
}

/** Formats text as it is typed, and restores the signs or the list's number if the next letters show another meaning. */
export const ShortForms = Extension.create({
  name: 'shortForms',

  addInputRules() {
    const { marks, nodes } = this.editor.schema
    // The heading's own rules would also take "#" and Enter, and lose both.
    const headings = [1, 2, 3].map(level =>
      textblockTypeInputRule({
        find: new RegExp(`^#{${level}} $`),
        type: nodes.heading!,
        getAttributes: { level },
      }),
    )
    const formats = SIGNS.map(([mark, sign]) => markInputRule({ find: between(sign), type: marks[mark]! }))
    return [...headings, ...formats, repeatedMarker]
  },

  addProseMirrorPlugins: () => [
    new Plugin<Reading | null>({
      state: {
        init: () => null,
        apply(tr, last, { selection: before }, { selection: { $from, from } }) {
          if (tr.getMeta('inputRule')) {
            const line = before.$from.parent.textBetween(0, before.$from.parentOffset)
            return { change: tr, line, from, to: from }
          }
          const typedOn =
            last &&
            $from.start() <= last.from &&
            $from.depth === before.$from.depth &&
            tr.mapping.map(last.to, -1) === last.to &&
            tr.mapping.map(last.to) === from
          return typedOn ? { ...last, to: from } : null
        },
      },
      props: {
        handleTextInput(view, from, to, text) {
          const last = this.getState(view.state)
          if (!last || from !== last.to || to !== from || view.composing) return false
          const typed = view.state.doc.textBetween(last.from, from) + text
          if (!MISREAD.test(`${last.line}\n${typed}`)) return false

          const tr = view.state.tr.delete(last.from, from)
          const { steps, docs } = last.change
          for (let n = steps.length - 1; n >= 0; n--) {
            // Another window may have changed the same lines.
            if (tr.maybeStep(steps[n]!.invert(docs[n]!)).failed) return false
          }
          view.dispatch(tr.insertText(typed))
          return true
        },
      },
    }),
  ],
})
