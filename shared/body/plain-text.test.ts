import { describe, expect, it } from 'vitest'
import { copyOffset, copyRange, copyText } from './copy-range.ts'
import { blockText, canonicalDoc, storedDoc, textBlocks } from './document.ts'
import { markdownToDoc } from './markdown-reader.ts'
import { docToMarkdown } from './markdown-writer.ts'
import { bodyLinks, docToPlain, docToPlainWithLinks, firstPlainLine, plainBody } from './plain-text.ts'
import { BodySamples } from './samples.ts'

describe('plain text', () => {
  it('has a line for each block and none of the markup', () => {
    expect(plainBody({ body: '# Plan\na **bold** word\n- one\n  1. two\n\n' })).toBe(
      'Plan\na bold word\none\ntwo',
    )
    expect(firstPlainLine({ body: '\n  \n-  first \nsecond' })).toBe('first')
    expect(firstPlainLine({ body: null, bodyDoc: null })).toBeNull()
  })

  it('contains the address of a link once', () => {
    const doc = markdownToDoc('see [two **words**](https://a.com), https://b.com\n- [x](https://a.com)')
    expect(docToPlain(doc)).toBe('see two words, https://b.com\nx')
    expect(docToPlainWithLinks(doc)).toBe('see two words (https://a.com), https://b.com\nx (https://a.com)')
    expect(bodyLinks(doc)).toEqual(['https://a.com', 'https://a.com', 'https://b.com', 'https://a.com'])
  })
})

describe('a passage of a copy', () => {
  const copy = '## Plan\n- a **bold** word\nlast'
  const passage = (part: string) => ({ start: copy.indexOf(part), end: copy.indexOf(part) + part.length })

  it.each([
    ['**bold**', 'bold'],
    ['Plan\n- a', 'Plan\na'],
    ['\nlast', '\nlast'],
  ])('%j reads %j', (part, words) => {
    const { start, end } = passage(part)
    expect(copyText(copy, start, end)).toBe(words)
  })

  it('is read the same when another app has changed the line breaks', () => {
    const other = copy.replaceAll('\n', '\r\n')
    const moved = copyRange(copy, other, passage('Plan\n- a **bold**'))!
    expect(other.slice(moved.start, moved.end)).toBe('Plan\r\n- a **bold**')
    expect(copyText(other, moved.start, moved.end)).toBe('Plan\na bold')
  })

  it('is found in a copy written differently, and not in one that says something else', () => {
    const other = '## Plan\n* a __bold__ word\nlast  '
    const moved = copyRange(copy, other, passage('**bold** word\nlast'))!
    expect(other.slice(moved.start, moved.end)).toBe('__bold__ word\nlast')
    expect(copyRange(copy, copy.replace('word', 'words'), passage('bold'))).toBeNull()
    expect(copyRange(copy, copy.replace('last', 'least'), passage('bold'))).not.toBeNull()
    expect(copyRange(copy, copy, { start: 3, end: 3 })).toBeNull()
    expect(copyRange(copy, copy, { start: 0, end: copy.length + 1 })).toBeNull()
  })
})

it('finds a selection of the document in its copy, with the words it covers', () => {
  const samples = new BodySamples(5, { words: [' 봄', ' a', ' x_y'], links: [] })
  for (let round = 0; round < 25; round++) {
    const doc = storedDoc(samples.doc())
    const copy = docToMarkdown(doc)
    for (const block of textBlocks(doc)) {
      const text = blockText(block)
      const [from, to] = [samples.below(text.length + 1), samples.below(text.length + 1)].sort(
        (a, b) => a - b,
      ) as [number, number]
      const path = pathTo(doc, block)!
      const [start, end] = [copyOffset(doc, path, from), copyOffset(doc, path, to)]
      if (from < to) expect([copy, copyText(copy, start, end)]).toEqual([copy, text.slice(from, to)])
    }
    expect(copyOffset(doc, [99], 0)).toBe(copy.length)
  }
  expect(copyOffset(canonicalDoc({ type: 'doc' }), [], 0)).toBe(0)
})

type Parent = { content?: readonly unknown[] }
function pathTo(parent: Parent, block: unknown): number[] | undefined {
  for (const [index, child] of (parent.content ?? []).entries()) {
    if (child === block) return [index]
    const rest = pathTo(child as Parent, block)
    if (rest) return [index, ...rest]
  }
  return undefined
}
