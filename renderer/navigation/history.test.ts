import { expect, test } from 'vitest'
import {
  createHistory,
  currentVisit,
  type History,
  moveVisit,
  pushVisit,
  type Route,
  replaceRoute,
  samePageContext,
} from './history.ts'

const visiting = (...stops: Partial<Route>[]): History => stops.reduce(pushVisit, createHistory())

const items = { mainView: 'items', openItemId: 'a' } as const

test('back and forward move through the visits, and a new visit drops the forward ones', () => {
  const there = visiting({ selectedId: 'v1' }, items, { mainView: 'trash' })
  const back = moveVisit(moveVisit(there, -1), -1)
  expect(currentVisit(back).route.selectedId).toBe('v1')
  expect(currentVisit(moveVisit(back, 1)).route).toMatchObject(items)
  const elsewhere = pushVisit(back, { mainView: 'calendar' })
  expect(elsewhere.entries.map(({ route }) => route.mainView)).toEqual(['vesk', 'vesk', 'calendar'])
  expect(moveVisit(elsewhere, 1)).toBe(elsewhere)
  expect(moveVisit(createHistory(), -1).index).toBe(0)
})

test.each<[string, Partial<Route>, Partial<Route>, boolean]>([
  ['another item', items, { openItemId: 'b' }, true],
  ['an item over the whole page', items, { fullPage: true }, true],
  ['a whole page without an item', { mainView: 'items' }, { fullPage: true }, false],
  ['a whole page on a vesk', { selectedId: 'v1' }, { fullPage: true }, false],
  ['a picture on a vesk', { selectedId: 'v1' }, { imageId: 'p' }, true],
  [
    'another event',
    { mainView: 'calendar', calendarEntry: { calendarId: 'c', id: '1' } },
    { calendarEntry: { calendarId: 'c', id: '2' } },
    true,
  ],
  [
    'the same event',
    { mainView: 'calendar', calendarEntry: { calendarId: 'c', id: '1' } },
    { calendarEntry: { id: '1', calendarId: 'c' } },
    false,
  ],
  ['a vesk chosen behind the trash', { mainView: 'trash' }, { selectedId: 'v1' }, false],
])('whether %s is a stop of its own', (_, from, patch, own) => {
  const before = moveVisit(visiting(from, { mainView: 'items', itemKind: 'note', openItemId: 'later' }), -1)
  const after = pushVisit(before, patch)
  expect(currentVisit(after).id !== currentVisit(before).id).toBe(own)
  expect(currentVisit(after).route).toMatchObject(patch)
  // A change of the same visit keeps the forward ones.
  expect(after.entries.length - after.index).toBe(own ? 1 : 2)
})

test('a visit starts with a copy of the previous one’s memory', () => {
  const first = visiting(items)
  currentVisit(first).memory.set('scroll:list', { top: 40, left: 0 })
  const second = pushVisit(first, { openItemId: 'b' })
  const scroll = currentVisit(second).memory.get('scroll:list') as { top: number }
  scroll.top = 90
  expect(currentVisit(first).memory.get('scroll:list')).toEqual({ top: 40, left: 0 })
  expect(currentVisit(replaceRoute(second, { openItemId: null })).memory).toBe(currentVisit(second).memory)
})

test('after thousands of visits, the last hundred remain, with the scroll positions of the last fifty items', () => {
  let history = createHistory()
  for (let at = 0; at < 300; at++) {
    history = pushVisit(history, { mainView: 'items', openItemId: `item-${at}` })
    const { memory } = currentVisit(history)
    for (const key of ['detail', 'detail-body', 'items:all'])
      memory.set(`scroll:${key}${key === 'items:all' ? '' : `:item-${at}`}`, { top: at, left: 0 })
  }
  expect([history.entries.length, history.index]).toEqual([100, 99])
  // The open item's place is written into the visit itself.
  expect(Math.max(...history.entries.map(({ memory }) => memory.size))).toBe(1 + 2 * 51)
  // An item that was opened again stays longer.
  history = pushVisit(history, { openItemId: 'item-250' })
  history = pushVisit(history, { openItemId: 'item-300' })
  currentVisit(history).memory.set('scroll:detail:item-300', { top: 300, left: 0 })
  const { memory } = currentVisit(pushVisit(history, { openItemId: null }))
  const kept = ['items:all', 'detail:item-250', 'detail-body:item-250', 'detail:item-251', 'detail:item-300']
  expect(kept.map(key => memory.has(`scroll:${key}`))).toEqual([true, true, true, false, true])
  expect(memory.size).toBe(1 + 2 * 49 + 1)
})

test('two visits are on the same page if its view is the same in both', () => {
  const same = (history: History, key: string, value: unknown) => {
    const [a, b] = history.entries.slice(-2)
    const before = samePageContext(a!, b!)
    b!.memory.set(key, value)
    return [before, samePageContext(a!, b!)]
  }
  expect(same(visiting(items, { openItemId: 'b' }), 'taskView', { sort: 'title' })).toEqual([true, false])
  expect(same(visiting(items, { openItemId: 'b' }), 'noteView', { sort: 'title' })).toEqual([true, true])
  expect(same(visiting({ selectedId: 'v1' }, { imageId: 'p' }), 'room:v1', { detail: 'side' })).toEqual([
    true,
    false,
  ])
  const calendar = { mainView: 'calendar', calendarEntry: null } as const
  expect(same(visiting(calendar, { calendarEntry: { calendarId: 'c', id: '1' } }), 'x', 1)).toEqual([
    false,
    false,
  ])
})
