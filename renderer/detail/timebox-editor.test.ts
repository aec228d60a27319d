import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { openTestItems, type TestItems } from '#main/items/testing.ts'
import { TimeboxEditor } from './timebox-editor.ts'

const NEW_YORK = 'America/New_York'

let app: TestItems
let itemId: string
beforeEach(async () => {
  app = await openTestItems()
  itemId = (await app.items.create({ title: '초고' })).id
})
afterEach(() => void vi.useRealTimers())

const at = (now: string) => void vi.useFakeTimers({ toFake: ['Date'], now: new Date(now) })
const planned = async () => (await app.items.listTimeboxes(itemId)).map(({ start, end }) => [start, end])

function editor(zone = () => NEW_YORK) {
  const editor = new TimeboxEditor(itemId, app.items, zone)
  const { get } = editor.state
  return {
    editor,
    get form() {
      return get().form
    },
    get error() {
      return get().error
    },
  }
}

it.each([
  ['2026-03-12T14:07:00.000Z', '2026-03-12T10:30', '2026-03-12T11:30'],
  ['2026-03-12T14:30:00.000Z', '2026-03-12T10:30', '2026-03-12T11:30'],
])('a new block is proposed for the hour from the next half hour on (%s)', (now, start, end) => {
  at(now)
  const shown = editor()
  shown.editor.open()
  expect(shown.form).toMatchObject({ start, end, seen: null })
})

it('a block proposed in the hour that is repeated when clocks go back keeps its instant', async () => {
  at('2025-11-02T06:10:00.000Z')
  const { editor: second } = editor()
  second.open()
  await second.save()
  expect(await planned()).toEqual([['2025-11-02T06:30:00.000Z', '2025-11-02T07:30:00.000Z']])
})

it('after a flight, an open form keeps its time zone, and the next one has the new one', async () => {
  let zone = 'Asia/Seoul'
  const { editor: shown } = editor(() => zone)
  shown.open()
  shown.edit({ start: '2026-03-12T14:00', end: '2026-03-12T15:00' })
  zone = NEW_YORK
  await shown.save()
  const afternoon = ['2026-03-12T05:00:00.000Z', '2026-03-12T06:00:00.000Z']
  expect(await planned()).toEqual([afternoon])
  shown.open()
  shown.edit({ start: '2026-03-12T14:00', end: '2026-03-12T15:00' })
  await shown.save()
  expect(await planned()).toEqual([afternoon, ['2026-03-12T18:00:00.000Z', '2026-03-12T19:00:00.000Z']])
})

it('editing the start keeps the instant of the end, and vice versa', async () => {
  const start = '2025-11-02T06:30:12.345Z'
  const block = { id: crypto.randomUUID(), itemId, start, end: '2025-11-02T07:30:00.000Z', seen: null }
  const stored = await app.items.saveTimebox(block)
  const { editor: shown } = editor()
  shown.open(stored)
  shown.edit({ end: '2025-11-02T03:00' })
  await shown.save()
  expect(await planned()).toEqual([[start, '2025-11-02T08:00:00.000Z']])
})

describe('the form stays open, and blocks leaving the detail,', () => {
  it('after a time that is skipped when clocks go forward', async () => {
    const shown = editor()
    shown.editor.open()
    shown.editor.edit({ start: '2025-03-09T02:30', end: '2025-03-09T04:00' })
    await shown.editor.save()
    expect(shown.error).toBe('이 시간대에 존재하지 않는 날짜 또는 시간입니다')
    expect(shown.editor.canLeave()).toBe(false)
    expect(shown.error).toBe('계획 블록을 저장하거나 취소하세요')
    expect(await planned()).toEqual([])
    shown.editor.cancel()
    expect([shown.editor.canLeave(), shown.error]).toEqual([true, ''])
  })

  it('after an end before the start, whose error disappears with the next change', async () => {
    const shown = editor()
    shown.editor.open()
    shown.editor.edit({ start: '2025-03-09T04:00', end: '2025-03-09T03:30' })
    await shown.editor.save()
    expect(shown.error).toBe('종료는 시작보다 뒤여야 합니다')
    shown.editor.edit({ end: '2025-03-09T05:00' })
    expect(shown.error).toBe('')
  })

  it('after a refusal because another device moved the block', async () => {
    const shown = editor()
    shown.editor.open()
    await shown.editor.save()
    const [block] = await app.items.listTimeboxes(itemId)
    shown.editor.open(block)
    await app.items.saveTimebox({ ...block!, end: '2999-01-01T00:00:00.000Z', seen: block! })
    await shown.editor.save()
    expect(shown.error).toBe('계획 블록이 다른 곳에서 변경되었습니다. 다시 확인하세요')
    expect([shown.form, shown.editor.canLeave()]).toEqual([expect.anything(), false])
  })
})

it('leaving waits for a write, but not for the blocks to be read again', async () => {
  const { editor: shown } = editor()
  const free: boolean[] = []
  shown.onChanged = () => free.push(shown.canLeave())
  shown.open()
  const saving = shown.save()
  expect([await shown.settle(), shown.state.get()]).toEqual([true, { form: null, busy: false, error: '' }])
  await saving
  const [block] = await app.items.listTimeboxes(itemId)
  await shown.remove(block!)
  expect(free).toEqual([true, true])
  expect(await planned()).toEqual([])
})

it('a block that was moved elsewhere is not overwritten by saving again, only once it was opened anew', async () => {
  const times = { start: '2026-03-12T14:00:00.000Z', end: '2026-03-12T15:00:00.000Z' }
  const block = await app.items.saveTimebox({ id: crypto.randomUUID(), itemId, ...times, seen: null })
  const { editor: shown } = editor()
  shown.open(block)
  shown.edit({ end: '2026-03-12T12:00' })
  const moved = await app.items.saveTimebox({ ...block, start: '2026-03-12T13:00:00.000Z', seen: block })
  for (const _ of ['once', 'again']) {
    await shown.save()
    expect(shown.state.get().error).toMatch('변경되었습니다')
  }
  expect(await planned()).toEqual([[moved.start, moved.end]])
  shown.cancel()
  shown.open(moved)
  shown.edit({ end: '2026-03-12T12:00' })
  await shown.save()
  expect(await planned()).toEqual([['2026-03-12T13:00:00.000Z', '2026-03-12T16:00:00.000Z']])
})
