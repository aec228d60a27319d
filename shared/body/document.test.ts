import { describe, expect, it } from 'vitest'
import { bodyContent, canonicalDoc, docKey, MAX_DEPTH, parseDocKey, storedDoc } from './document.ts'
import { safeHref } from './link-address.ts'

const text = (text: string, ...marks: unknown[]) => ({ type: 'text', text, marks })
const paragraph = (...content: unknown[]) => ({ type: 'paragraph', content })
const bullets = (...content: unknown[]) => ({ type: 'bulletList', content })
const item = (...content: unknown[]) => ({ type: 'listItem', content })
const doc = (...content: unknown[]) => canonicalDoc({ type: 'doc', content })
const nested = (depth: number): unknown =>
  bullets(item(paragraph(text('x')), ...(depth > 1 ? [nested(depth - 1)] : [])))

describe('a canonical document', () => {
  it('has its keys in one order, whatever the order of the input', () => {
    const given = {
      content: [
        {
          attrs: { textAlign: 'left', level: 7, id: 'a' },
          content: [
            { text: 'b', marks: [{ type: 'italic' }, { type: 'bold' }], type: 'text' },
            { marks: [{ type: 'bold' }, { type: 'italic' }], type: 'text', text: 'c\r\nd' },
          ],
          type: 'heading',
        },
      ],
      type: 'doc',
    }
    expect(JSON.stringify(canonicalDoc(given))).toBe(
      '{"type":"doc","content":[{"type":"heading","attrs":{"id":"a","level":3},"content":' +
        '[{"type":"text","text":"bc  d","marks":[{"type":"bold"},{"type":"italic"}]}]}]}',
    )
  })

  it.each([
    ['code stands alone', [{ type: 'code' }, { type: 'bold' }], [{ type: 'code' }]],
    [
      'an unknown colour is yellow',
      [{ type: 'highlight', attrs: { color: 'red' } }],
      [{ type: 'highlight', attrs: { color: 'yellow' } }],
    ],
    ['a link to another scheme goes', [{ type: 'link', attrs: { href: 'ftp://a.com' } }], undefined],
    [
      'a bad link replaces no good one',
      [
        { type: 'link', attrs: { href: 'https://a.com' } },
        { type: 'link', attrs: { href: 'javascript:1' } },
      ],
      [{ type: 'link', attrs: { href: 'https://a.com' } }],
    ],
  ])('mends marks: %s', (_, given, marks) => {
    expect(doc(paragraph(text('a', ...given))).content[0]!.content).toEqual([
      marks ? { type: 'text', text: 'a', marks } : { type: 'text', text: 'a' },
    ])
  })

  it('keeps the first of two equal ids, and gives no new block an id that is already used', () => {
    const ids = (...given: unknown[]) =>
      doc(...given.map(id => ({ type: 'paragraph', attrs: { id } }))).content.map(block => block.attrs.id)
    expect(ids('a', 'a')).toEqual(['a', 'x0'])
    expect(ids(undefined, 'x0', 'not valid!')).toEqual(['x1', 'x0', 'x2'])
  })

  it.each([
    [0, 0],
    [-1, 1],
    [2.5, 1],
    ['3', 1],
    [5_000_000_000, 999_999_999],
  ])('starts a list given as %s with %s', (start, expected) => {
    const [list] = doc({ type: 'orderedList', attrs: { start }, content: [item(paragraph())] }).content
    expect(list!.attrs).toEqual({ id: 'x0', start: expected })
  })

  it.each([
    ['no document', { type: 'paragraph' }],
    ['an unknown block', { type: 'doc', content: [{ type: 'blockquote' }] }],
    ['a list without items', { type: 'doc', content: [bullets()] }],
    ['an item that begins with a list', { type: 'doc', content: [bullets(item(nested(1)))] }],
    ['an unknown mark', { type: 'doc', content: [paragraph(text('a', { type: 'underline' }))] }],
    ['a line break', { type: 'doc', content: [paragraph({ type: 'hardBreak' })] }],
    ['lists nested too deep', { type: 'doc', content: [nested(MAX_DEPTH + 1)] }],
  ])('refuses %s', (_, value) => {
    expect(() => canonicalDoc(value)).toThrow('본문 형식을 확인하세요')
  })

  it('holds lists nested to the last level', () => {
    expect(doc(nested(MAX_DEPTH)).content).toHaveLength(1)
  })
})

describe('the stored form', () => {
  const stored = (...content: unknown[]) => storedDoc(doc(...content)).content.map(block => block.content)

  it('ends with the last text', () => {
    expect(
      stored(
        paragraph(text('a ')),
        paragraph(text('b '), text(' \u3000', { type: 'bold' })),
        paragraph(text(' ')),
      ),
    ).toEqual([[{ type: 'text', text: 'a ' }], [{ type: 'text', text: 'b' }]])
    expect(stored(paragraph(), paragraph(text(' ')))).toEqual([])
  })

  it('keeps the spaces of code and of lists', () => {
    const code = text('a ', { type: 'code' })
    expect(stored(paragraph(code))).toEqual([[code]])
    expect(storedDoc(doc(bullets(item(paragraph(text('a '))))))).toEqual(
      doc(bullets(item(paragraph(text('a '))))),
    )
  })
})

describe('doc keys', () => {
  it('are empty for a body that says nothing', () => {
    expect(docKey(doc(paragraph(text(' ')), paragraph()))).toBe('')
    expect(docKey(doc({ type: 'heading' }))).not.toBe('')
    expect(parseDocKey('')).toEqual(doc())
    expect(() => parseDocKey('{')).toThrow('본문 형식을 확인하세요')
  })

  it('have the same content when only ids and trailing blanks differ', () => {
    const block = (id: string, words: string) => ({ ...paragraph(text(words)), attrs: { id } })
    expect(bodyContent(docKey(doc(block('a', 'x '), paragraph())))).toBe(
      bodyContent(docKey(doc(block('b', 'x')))),
    )
    expect(bodyContent(docKey(doc(block('a', 'x'))))).not.toBe(bodyContent(docKey(doc(block('a', 'y')))))
  })
})

it.each([
  ['https://a.com/x?y#z', true],
  ['HTTP://a.com', true],
  ['mailto:me@a.com', true],
  ['javascript:alert(1)', false],
  ['a.com', false],
  [`https://a.com/${'x'.repeat(2035)}`, false],
  [5, false],
])('links to %s: %s', (address, allowed) => {
  expect(safeHref(address)).toBe(allowed ? address : null)
})
