import { expect, test } from 'vitest'
import { tag } from '#tests/support/records.ts'
import { reconciledTagKey } from './follow-tag.ts'

const work = tag('1', 'Work')
const home = tag('2', 'home')

test.each([
  ['stays while its tag is there', 'work', [work, home], 'work'],
  ['goes along with a rename', 'work', [{ ...work, name: 'Job' }, home], 'job'],
  ['joins the tag whose name it took', 'work', [{ ...work, name: 'Home' }, home], 'home'],
  ['ends with a deletion', 'work', [{ ...work, deletedAt: '2026-09-02' }, home], undefined],
  ['ends when nobody knew the tag', 'old', [work, home], undefined],
])('a filter on a tag %s', (_, key, after, followed) => {
  expect(reconciledTagKey(key, [work, home], after)).toBe(followed)
})
