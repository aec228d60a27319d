import { expect, test } from 'vitest'
import { columnCount, masonry } from './masonry.ts'

const cards = (heights: Record<string, number>) =>
  Object.entries(heights).map(([key, height]) => ({ key, height, wide: key.startsWith('wide') }))

/** For each card: its column, first grid line and number of rows. */
const layout = (heights: Record<string, number>, columns = 3, held?: Map<string, number>) =>
  Object.fromEntries(
    [...masonry(cards(heights), columns, held)].map(([key, { column, rowStart, rowSpan }]) => [
      key,
      [column, rowStart, rowSpan],
    ]),
  )

test('the number of columns depends on the width of the board', () => {
  expect([821, 820, 521, 520].map(columnCount)).toEqual([3, 2, 2, 1])
})

test('each card is added to the shortest column, and a wide one below all columns', () => {
  expect(layout({ a: 100, b: 50, c: 80, d: 30, wide: 40, e: 0 })).toEqual({
    a: [0, 1, 29],
    b: [1, 1, 17],
    c: [2, 1, 24],
    d: [1, 18, 12],
    wide: [0, 30, 14],
    e: [0, 44, 4],
  })
})

test('a card that grows or shrinks moves only the cards below it', () => {
  const held = new Map(Object.entries({ a: 0, b: 1, c: 2, d: 1, gone: 7 }))
  expect(layout({ a: 10, b: 50, c: 80, d: 30 }, 3, held)).toMatchObject({ a: [0, 1, 7], d: [1, 18, 12] })
  expect(layout({ a: 10, b: 50, c: 80, d: 30 })).toMatchObject({ d: [0, 8, 12] })
  // With fewer columns, cards of a removed column are placed anew.
  expect(layout({ a: 10, b: 50, c: 80 }, 2, held)).toMatchObject({ c: [0, 8, 24] })
})
