import { expect, test } from 'vitest'
import { refusalText } from '../language/refusal.ts'
import { readStoredTagIds, readTagIds, validateTagIds } from './tag-ids.ts'

const id = (n: number) => `ABCDEF00-0000-4000-8000-${String(n).padStart(12, '0')}`
const ids = (count: number) => Array.from({ length: count }, (_, n) => id(n))

test('a stored list comes back as written, a checked one in lower case', () => {
  expect(readStoredTagIds(JSON.stringify(ids(20)))).toEqual(ids(20))
  expect(validateTagIds(ids(2))).toEqual(ids(2).map(tag => tag.toLowerCase()))
  expect(readStoredTagIds(null)).toEqual([])
})

test.each([
  ['21 tags', ids(21)],
  ['a tag that is no id', ['work']],
  ['one tag in two letter cases', [id(1), id(1).toLowerCase()]],
  ['no list', { 0: id(1) }],
])('%s is refused', (_, list) => {
  expect(() => validateTagIds(list)).toThrow(refusalText('tagsDamaged'))
  expect(() => readStoredTagIds(JSON.stringify(list))).toThrow(refusalText('tagsDamaged'))
})

test('damaged text is refused where tags are shown and counts as no tags elsewhere', () => {
  expect(() => readStoredTagIds('[')).toThrow(refusalText('tagsDamaged'))
  expect(readTagIds('[')).toEqual([])
  expect(readTagIds('[1,"a","b","a"]')).toEqual(['a', 'b'])
})
