import { expect, test } from 'vitest'
import { positionBetween, spreadPositions, validPosition } from './position-keys.ts'

test.each([
  [null, null, 'i'],
  ['i', null, 'r'],
  ['r', null, 'v'],
  ['z', null, 'zi'],
  [null, 'i', '9'],
  [null, '1', '0i'],
  ['i', 'r', 'm'],
  ['9r', 'ii', 'd'],
  ['i', 'j', 'ii'],
  ['i5', 'j', 'ik'],
  ['i', 'i1', 'i0i'],
])('between %s and %s lies %s', (a, b, key) => {
  expect(positionBetween(a, b)).toBe(key)
})

test.each([
  ['i', 'i'],
  ['j', 'i'],
  ['i0', null],
  ['', null],
  [null, 'I'],
  [null, 'i'.repeat(65)],
])('refuses a place between %j and %j', (a, b) => {
  expect(() => positionBetween(a, b)).toThrow('잘못된 카드 자리입니다')
})

test('a key fits between any two neighbours, however often one is taken', () => {
  const keys = ['i']
  let seed = 7
  for (let count = 0; count < 2000; count++) {
    seed = (seed * 48271) % 2147483647
    const at = seed % (keys.length + 1)
    const [left = null, right = null] = [keys[at - 1], keys[at]]
    const key = positionBetween(left, right)
    expect(validPosition(key) && (left ?? '') < key && key < (right ?? '~')).toBe(true)
    keys.splice(at, 0, key)
  }
})

test.each([
  [1, ['ii']],
  [2, ['co', 'oc']],
  [3, ['9r', 'ii', 'r9']],
  [4, ['81', 'f1', 'm1', 't1']],
])('%d cards are spread evenly', (count, keys) => {
  expect(spreadPositions(count)).toEqual(keys)
})

test('spread keys ascend and have one length, which grows with their number', () => {
  for (const [count, first, last] of [
    [1224, '12', 'zz'],
    [1225, '11z', undefined],
  ] as const) {
    const keys = spreadPositions(count)
    expect(keys.at(0)).toBe(first)
    if (last) expect(keys.at(-1)).toBe(last)
    expect(keys.toSorted()).toEqual(keys)
    expect(new Set(keys).size).toBe(count)
  }
  expect(spreadPositions(0)).toEqual([])
  for (const count of [-1, 1.5, 2 ** 53])
    expect(() => spreadPositions(count)).toThrow('카드 개수를 확인하세요')
})
