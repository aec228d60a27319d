import { describe, expect, it } from 'vitest'
import { bodyEditable, type DecodedBody, decide, decodeBody, envelopeDoc, revivedBody } from './decode.ts'
import { canonicalDoc, storedDoc, withoutIds } from './document.ts'
import { BODY_DOC_MAX_BYTES, encodeBody } from './envelope.ts'
import { sha256Hex, shortHash, utf8Length } from './hash.ts'
import { matches } from './reconcile.ts'
import { BodySamples } from './samples.ts'

const text = (text: string, color?: string) => ({
  type: 'text',
  text,
  marks: color ? [{ type: 'highlight', attrs: { color } }] : [],
})
const paragraph = (...content: unknown[]) => ({ type: 'paragraph', content })
const bullets = (words: string) => ({
  type: 'bulletList',
  content: [{ type: 'listItem', content: [paragraph(text(words))] }],
})
const encode = (...content: unknown[]) => encodeBody({ type: 'doc', content })
const lines = ({ doc }: DecodedBody) =>
  doc.content.map(block => JSON.stringify(block.content).match(/"text":"(.*?)"/)?.[1])

describe('a stored body', () => {
  it('holds the copy and the document with the hash of the copy', () => {
    const { body, bodyDoc } = encode(paragraph(text('가', 'green')), paragraph())
    expect(body).toBe('==가==')
    expect(bodyDoc).toBe(
      '{"v":1,"doc":{"type":"doc","content":[{"type":"paragraph","attrs":{"id":"x0"},"content":[{"type":"text",' +
        '"text":"가","marks":[{"type":"highlight","attrs":{"color":"green"}}]}]}]},' +
        `"bodyHash":"${sha256Hex('==가==')}"}`,
    )
    expect(encode(paragraph(text(' ')))).toEqual({ body: null, bodyDoc: null })
  })

  it('is read as it was written, whatever it contains', () => {
    const samples = new BodySamples(3)
    for (let round = 0; round < 300; round++) {
      const doc = samples.doc()
      const { body, bodyDoc } = encodeBody(doc)
      const decoded = decide(body, bodyDoc)
      expect(decoded.doc).toEqual(storedDoc(doc))
      expect(decoded.state).toBe(bodyDoc ? 'doc' : 'legacy')
    }
  })

  it('has no envelope when it is large and its copy loses nothing', () => {
    const longer = (bytes: number) => encode(paragraph(text(`가😀${'a'.repeat(bytes)}`)))
    const most = BODY_DOC_MAX_BYTES - utf8Length(longer(0).bodyDoc!)
    expect(longer(most).bodyDoc).not.toBeNull()
    const large = longer(most + 1)
    expect(large.bodyDoc).toBeNull()
    expect(decodeBody(large).state).toBe('legacy')
  })

  it('is refused when it is too large for an envelope and a copy would lose something', () => {
    const long = paragraph(text('가'.repeat(BODY_DOC_MAX_BYTES / 3)))
    expect(() => encode(paragraph(text('a', 'green')), long)).toThrow('본문이 너무 깁니다')
    expect(() => encode(bullets('a'), bullets('b'), long)).toThrow('본문이 너무 깁니다')
  })
})

describe('a copy that was edited elsewhere', () => {
  const { bodyDoc } = encode(
    paragraph(text('one')),
    paragraph(text('two', 'green')),
    paragraph(text('three')),
  )

  it.each([
    ['another line changed', 'one\n==two==\nTHREE', 'reconciled', ['one', 'two', 'THREE'], true],
    ['a line came in', 'one\nnew\n==two==\nthree', 'reconciled', ['one', 'new', 'two', 'three'], true],
    ['a line went', '==two==\nthree', 'reconciled', ['two', 'three'], true],
    ['the green line changed', 'one\n==two!==\nthree', 'lossy', ['one', 'two!', 'three'], false],
    ['everything went', '', 'lossy', [], false],
  ])('%s', (_, copy, state, expected, keepsGreen) => {
    const decoded = decide(copy, bodyDoc)
    expect(decoded.state).toBe(state)
    expect(lines(decoded)).toEqual(expected)
    expect(decoded.key.includes('green')).toBe(keepsGreen)
  })

  it('loses the colour of an untouched line that had to be escaped, and is marked as lossy', () => {
    const escaped = encode(paragraph(text('a_b '), text('c', 'green')), paragraph(text('x')))
    const { state, key } = decide(`${escaped.body}!`, escaped.bodyDoc)
    expect([state, key.includes('yellow')]).toEqual(['lossy', true])
  })

  it('gives untouched blocks their ids and new ones the same on every device', () => {
    const ids = () => decide('one\nnew\n==two==\nthree', bodyDoc).doc.content.map(block => block.attrs.id)
    expect(ids()).toEqual(['x0', expect.stringMatching(/^r\w+-1$/), 'x1', 'x2'])
    expect(ids()).toEqual(ids())
  })
})

it.each([
  [null, 'legacy'],
  ['{', 'damaged'],
  ['[]', 'damaged'],
  ['null', 'damaged'],
  ['{"v":"1"}', 'damaged'],
  ['{"v":0,"bodyHash":"x"}', 'damaged'],
  ['{"v":1,"doc":{"type":"doc"}}', 'damaged'],
  ['{"v":1,"doc":{"type":"table"},"bodyHash":"x"}', 'damaged'],
  ['{"v":2}', 'newer'],
] as const)('reads the copy beside the envelope %s: %s', (bodyDoc, state) => {
  const decoded = decide('x', bodyDoc)
  expect(decoded).toMatchObject({ state, doc: { content: [{ attrs: { id: 'l0' } }] } })
  expect(bodyEditable(decoded.state)).toBe(state === 'legacy')
})

describe('the matcher', () => {
  it('finds a longest common subsequence, skipping old texts first', () => {
    const samples = new BodySamples(4)
    const longest = (a: string[], b: string[]): number => {
      if (!a.length || !b.length) return 0
      const [x, ...rest] = a
      const at = b.indexOf(x!)
      return Math.max(longest(rest, b), at < 0 ? 0 : 1 + longest(rest, b.slice(at + 1)))
    }
    for (let round = 0; round < 500; round++) {
      const [a, b] = [0, 1].map(() => samples.many(8, () => samples.pick(['x', 'y', 'z']))) as [
        string[],
        string[],
      ]
      const pairs = matches(a, b)
      expect(pairs.map(([i]) => a[i])).toEqual(pairs.map(([, j]) => b[j]))
      expect(
        pairs.every(([i, j], index) => !index || (i > pairs[index - 1]![0] && j > pairs[index - 1]![1])),
      ).toBe(true)
      expect(pairs).toHaveLength(longest(a, b))
    }
    expect(matches(['x', 'y'], ['y', 'x'])).toEqual([[1, 0]])
  })

  it('pairs only the ends of texts that differ too much to compare', () => {
    const texts = (count: number, own: string) => ['head', own, ...Array(count).fill('same'), own, 'tail']
    expect(matches(texts(2001, 'a'), texts(2000, 'b'))).toHaveLength(2)
    expect(matches(texts(200, 'a'), texts(200, 'b'))).toHaveLength(202)
  })
})

describe('the cache', () => {
  it('gives every reader the same value, and drops the one that was read longest ago', () => {
    const read = (body: string) => decodeBody({ body })
    const [first, second] = [read('cache 0'), read('cache 1')]
    expect(read('cache 0')).toBe(first)
    for (let other = 2; other < 301; other++) read(`cache ${other}`)
    expect(read('cache 0')).toBe(first)
    expect(read('cache 1')).not.toBe(second)
  })

  it('keeps a body larger than its limit until another is read', () => {
    const huge = { body: 'a'.repeat(4_000_001) }
    const first = decodeBody(huge)
    expect(decodeBody(huge) === first).toBe(true)
    decodeBody({ body: 'small' })
    expect(decodeBody(huge) === first).toBe(false)
  })
})

describe('a body brought back', () => {
  it('is stored again without its trailing blanks', () => {
    expect(revivedBody('a \n ', null)).toEqual(encode({ ...paragraph(text('a')), attrs: { id: 'l0' } }))
    expect(revivedBody(' ', null)).toEqual({ body: null, bodyDoc: null })
  })

  it('stays as it is when a newer version wrote it', () => {
    expect(revivedBody('a \n ', '{"v":2}')).toEqual({ body: 'a', bodyDoc: '{"v":2}' })
  })

  it('can be read from the envelope alone', () => {
    const { bodyDoc } = encode(paragraph(text('a', 'pink')))
    expect(withoutIds(envelopeDoc(bodyDoc!)!)).toBe(
      withoutIds(canonicalDoc({ type: 'doc', content: [paragraph(text('a', 'pink'))] })),
    )
    expect([envelopeDoc('{'), envelopeDoc('{"v":2}'), envelopeDoc('{"v":1}')]).toEqual([null, null, null])
  })
})

it('hashes texts alike everywhere', () => {
  expect(sha256Hex('abc')).toBe('ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad')
  expect(sha256Hex('')).toBe('e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855')
  expect(sha256Hex('\ud800')).toBe(sha256Hex('\ufffd'))
  expect([shortHash('abc'), shortHash('')]).toEqual(['7aigaz', 'ztntfp'])
})
