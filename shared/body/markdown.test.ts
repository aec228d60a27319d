import { describe, expect, it } from 'vitest'
import { type BodyDocument, canonicalDoc, type Mark, withoutIds } from './document.ts'
import { InlineReader, inlineChars, parseInlineLine } from './inline-reader.ts'
import { markdownToDoc } from './markdown-reader.ts'
import { blockMarkdown, docToMarkdown } from './markdown-writer.ts'
import { looseBlock } from './reconcile.ts'
import { BodySamples, ODD_WORDS } from './samples.ts'

const text = (text: string, ...marks: Mark[]) =>
  marks.length ? { type: 'text', text, marks } : { type: 'text', text }
const paragraph = (...content: unknown[]) => ({ type: 'paragraph', content })
const item = (...content: unknown[]) => ({ type: 'listItem', content })
const copy = (...content: unknown[]) => docToMarkdown(canonicalDoc({ type: 'doc', content }))
const line = (...content: unknown[]) => copy(paragraph(...content))
const bold: Mark = { type: 'bold' }
const italic: Mark = { type: 'italic' }
const code: Mark = { type: 'code' }
const highlight = (color: 'yellow' | 'green'): Mark => ({ type: 'highlight', attrs: { color } })
const link = (href: string): Mark => ({ type: 'link', attrs: { href } })

const ids = (doc: BodyDocument) =>
  [...JSON.stringify(doc).matchAll(/"id":"(\w+)"/g)].map(([, id]) => id).join(' ')

/** The shape of a document: its blocks and their texts. */
function outline(node: { type: string; content?: readonly unknown[]; text?: string }): unknown {
  if (node.type === 'text') return node.text
  const inside = (node.content ?? []).map(child => outline(child as typeof node))
  return node.type === 'paragraph' ? inside.join('') : [node.type, ...inside]
}
const read = (markdown: string) => markdownToDoc(markdown).content.map(outline)

it('writes each block on a line and reads it back', () => {
  const doc = canonicalDoc({
    type: 'doc',
    content: [
      { type: 'heading', attrs: { level: 2 }, content: [text('Plan')] },
      paragraph(text('Read '), text('all', bold), text(' of '), text('it', highlight('yellow'))),
      paragraph(text('# not a heading')),
      {
        type: 'bulletList',
        content: [
          item(paragraph(text('one')), {
            type: 'orderedList',
            attrs: { start: 3 },
            content: [item(paragraph(text('a'))), item(paragraph(text('b')))],
          }),
          item(paragraph(text('a`b', code))),
        ],
      },
      paragraph(text('a_b '), text('c', highlight('green'))),
    ],
  })
  const markdown = [
    '## Plan',
    'Read **all** of ==it==',
    '\\# not a heading',
    '- one',
    '  3. a',
    '  4. b',
    '- ``a`b``',
    'a\\_b ==c==',
  ].join('\n')
  expect(docToMarkdown(doc)).toBe(markdown)

  const back = markdownToDoc(markdown)
  expect(withoutIds(back)).toBe(withoutIds(doc).replace('green', 'yellow'))
  expect(ids(back)).toBe('l0 l1 l2 l5 l3 l4 l8 l6 l7 l9 la lb lc ld')
})

describe('writing a line', () => {
  it.each([
    ['- x', '\\- x'],
    ['  * x', '  \\* x'],
    ['12) x', '12\\) x'],
    ['##', '\\##'],
    ['#x', '#x'],
    ['1234567890. x', '1234567890. x'],
    ['*a*', '\\*a\\*'],
    ['a*b', 'a*b'],
    ['www.a.com/x_y', 'www.a.com/x\\_y'],
    ['[a](b)', '\\[a\\](b)'],
  ])('keeps the text %s from being read as markup', (words, written) => {
    expect(line(text(words))).toBe(written)
  })

  it.each([
    ['spaces stay outside the marks', [text('x ', bold), text('y')], '**x** y'],
    ['marks close in the order they opened', [text('a', bold, italic), text('b', italic)], '***a**b*'],
    ['an address links itself', [text('https://a.com', link('https://a.com'))], 'https://a.com'],
    ['odd addresses are fenced', [text('t', link('https://a.com/x <y>'))], '[t](<https://a.com/x %3Cy%3E>)'],
    ['code holds backticks', [text('``', code)], '``` `` ```'],
    ['code holds its spaces', [text(' a ', code)], '`  a  `'],
  ])('%s', (_, nodes, written) => {
    expect(line(...nodes)).toBe(written)
  })
})

describe('reading lines', () => {
  it.each([
    ['- a\n* b\n+ c', [['bulletList', ['listItem', 'a'], ['listItem', 'b'], ['listItem', 'c']]]],
    ['- a\n\n- b', [['bulletList', ['listItem', 'a']], '', ['bulletList', ['listItem', 'b']]]],
    ['- a\n\t- b', [['bulletList', ['listItem', 'a', ['bulletList', ['listItem', 'b']]]]]],
    ['- # a', [['bulletList', ['listItem', '# a']]]],
    ['#\tx\r\n#  y\r####', [['heading', 'x'], ['heading', ' y'], '####']],
    ['', ['']],
  ])('%j', (markdown, expected) => {
    expect(read(markdown)).toEqual(expected)
  })

  it('moves items that are nested too deeply to the deepest allowed level', () => {
    const deep = Array.from({ length: 11 }, (_, level) => `${'  '.repeat(level)}- ${level}`).join('\n')
    const [list] = markdownToDoc(deep).content
    expect(JSON.stringify(list).match(/bulletList/g)).toHaveLength(8)
    expect(JSON.stringify(list)).toContain('"text":"10"')
  })

  it.each([
    ['==a **b**==', [text('a ', highlight('yellow')), text('b', bold, highlight('yellow'))]],
    ['== a== b === c \\==d==', [text('== a== b === c ==d==')]],
    ['`==a` ==b==', [text('==a', code), text(' '), text('b', highlight('yellow'))]],
    ['[a](ftp://x) &amp; <b> c\\', [text('[a](ftp://x) &amp; <b> c\\')]],
    ['[**공지**](필독) [](x) <ftp:y>', [text('['), text('공지', bold), text('](필독) [](x) <ftp:y>')]],
    ['![a](https://b.com/x)', [text('![a](https://b.com/x)')]],
    ['www\\.a.com me\\@b.com', [text('www.a.com me@b.com')]],
    ['a [b c](https://d.com "e f") g', [text('a '), text('b c', link('https://d.com')), text(' g')]],
    ['me@b.com', [text('me@b.com', link('mailto:me@b.com'))]],
    [
      '\ufeff*a* x\ufdd0y ==b==',
      [text('\ufeff'), text('a', italic), text(' x\ufdd0y '), text('b', highlight('yellow'))],
    ],
  ])('%s', (source, expected) => {
    expect(parseInlineLine(source)).toEqual(expected)
  })
})

describe('random bodies', () => {
  it('keep all their formatting in a copy, if markdown can express it', () => {
    // Between letters, and beside brackets, markdown can't always tell where a mark ends.
    const samples = new BodySamples(1, { words: [' 봄', ' 호 편집', '\ta'], colors: ['yellow'], links: [] })
    for (let round = 0; round < 300; round++) {
      for (const block of samples.doc().content) {
        const [back, ...more] = markdownToDoc(blockMarkdown(block)).content
        expect(more).toEqual([])
        expect(withoutIds(looseBlock(back!))).toBe(withoutIds(looseBlock(block)))
      }
    }
  })

  it('are read the same however many lines are parsed at once', () => {
    const samples = new BodySamples(7)
    const lines = Array.from({ length: 500 }, () => samples.many(8, () => samples.pick(ODD_WORDS)).join(''))
    const together = new InlineReader()
    together.readAhead(lines)
    expect(lines.map(line => together.read(line))).toEqual(lines.map(parseInlineLine))
  })

  it('are read with the right source position of every character', () => {
    const samples = new BodySamples(2)
    for (let round = 0; round < 1000; round++) {
      const source = samples.many(8, () => samples.pick(ODD_WORDS)).join('')
      let end = 0
      for (const { char, at, from, to } of inlineChars(source)) {
        expect([source, source.slice(at, at + char.length)]).toEqual([source, char])
        expect(from >= end && from <= at && to >= at + char.length).toBe(true)
        end = at + char.length
      }
    }
  })
})
