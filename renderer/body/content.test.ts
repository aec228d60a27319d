import { getSchema } from '@tiptap/core'
import { EditorState } from '@tiptap/pm/state'
import { expect, it } from 'vitest'
import { type BodyDocument, canonicalDoc, docKey } from '#shared/body/document.ts'
import { BodySamples } from '#shared/body/samples.ts'
import { bodyOf, linkAddress, toContent } from './content.ts'
import { replaceChanged } from './replace-changed.ts'
import { bodyExtensions } from './schema.ts'

const schema = getSchema(
  bodyExtensions({ placeholder: '', onRefused: () => {}, onEscape: () => {}, lastHighlight: () => 'yellow' }),
)

it('converts any body to editor content and back', () => {
  const samples = new BodySamples(6)
  for (let round = 0; round < 300; round++) {
    const doc = samples.doc()
    const held = schema.nodeFromJSON(toContent(docKey(doc)))
    held.check()
    if (docKey(doc)) expect(bodyOf(held)).toEqual(doc)
  }
})

it('updates any body to any other by replacing only the difference', () => {
  const samples = new BodySamples(11)
  const toNode = (doc: BodyDocument) => schema.nodeFromJSON(toContent(docKey(doc)))
  for (let round = 0; round < 400; round++) {
    const [one, other] = [samples.doc(), samples.doc()]
    // Some blocks stay, some are removed, some are new and some are moved.
    const content = [...one.content, ...other.content].filter(() => samples.below(3))
    const mixed = canonicalDoc({ type: 'doc', content: samples.below(4) ? content : content.reverse() })
    const [from, to] = [toNode(one), toNode(samples.below(3) ? mixed : other)]
    const { tr } = EditorState.create({ doc: from })
    replaceChanged(tr, to)
    expect(tr.doc.toJSON()).toEqual(to.toJSON())
  }
})

it('gives blocks without an id the same ids as every reader of the body', () => {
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
  ['ftp://a.com', null],
  ['javascript:alert(1)', null],
  [' ', null],
  ['C:\\자료\\회의록.docx', null],
  ['\\\\server01\\공유', null],
  ['/Users/mina/plan.md', null],
])('links the typed address %j to %s', (typed, address) => {
  expect(linkAddress(typed)).toBe(address)
})
