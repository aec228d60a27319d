import { expect, test } from 'vitest'
import { refusalText } from '../language/refusal.ts'
import { readTagIds, validateTagIds } from './tag-ids.ts'

const id = (n: number) => `ABCDEF00-0000-4000-8000-${String(n).padStart(12, '0')}`
const ids = (count: number) => Array.from({ length: count }, (_, n) => id(n))

test('a stored list is returned unchanged, a checked one in lower case', () => {
  expect(readTagIds(JSON.stringify(ids(21)))).toEqual(ids(21))
  expect(validateTagIds(ids(2))).toEqual(ids(2).map(tag => tag.toLowerCase()))
  expect(readTagIds(null)).toEqual([])
})

test.each([
  ['21 tags', ids(21)],
  ['a tag that is no id', ['work']],
  ['one tag in two letter cases', [id(1), id(1).toLowerCase()]],
  ['no list', { 0: id(1) }],
])('%s is refused', (_, list) => {
  expect(() => validateTagIds(list)).toThrow(refusalText('tagsDamaged'))
})

test('damaged entries of a stored list are ignored', () => {
  expect(readTagIds('[')).toEqual([])
  expect(readTagIds('[1,"a","b","a"]')).toEqual(['a', 'b'])
})
