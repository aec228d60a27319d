import { getSchema } from '@tiptap/core'
import { expect, it } from 'vitest'
import { canonicalDoc, docKey } from '#shared/body/document.ts'
import { BodySamples } from '#shared/body/samples.ts'
import { bodyOf, linkAddress, toContent } from './content.ts'
import { bodyExtensions } from './schema.ts'

const schema = getSchema(
  bodyExtensions({ placeholder: '', onRefused: () => {}, onEscape: () => {}, lastHighlight: () => 'yellow' }),
)

it('holds every body as it is', () => {
  const samples = new BodySamples(6)
  for (let round = 0; round < 300; round++) {
    const doc = samples.doc()
    const held = schema.nodeFromJSON(toContent(docKey(doc)))
    held.check()
    if (docKey(doc)) expect(bodyOf(held)).toEqual(doc)
  }
})

it('names blocks without an id as every reader of the body does', () => {
  const paragraph = (id: string | null) => ({ type: 'paragraph', attrs: { id } })
  for (const ids of [[null], [null, null], [null, 'x0'], ['a', 'a', null]]) {
    const doc = { type: 'doc', content: ids.map(paragraph) }
    expect(bodyOf(schema.nodeFromJSON(doc))).toEqual(canonicalDoc(doc))
  }
})

it.each([
  [' a.com/b ', 'https://a.com/b'],
  ['http://a.com', 'http://a.com'],
  ['me@a.com', 'mailto:me@a.com'],
  ['two words', null],
  ['javascript:alert(1)', null],
  [' ', null],
])('links the typed address %j to %s', (typed, address) => {
  expect(linkAddress(typed)).toBe(address)
})
