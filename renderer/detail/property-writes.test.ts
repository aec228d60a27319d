import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openTestItems, type TestItems } from '#main/items/testing.ts'
import { addDays, dateKey } from '#shared/dates/date-key.ts'
import type { ItemInput } from '#shared/records/item.ts'
import { OpenItem, type OpenItemHost } from './open-item.ts'
import { PropertyWrites } from './property-writes.ts'

let app: TestItems
beforeEach(async () => {
  app = await openTestItems()
  // Far from midnight, which would change "today" during a test.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 2, 12, 9) })
})
afterEach(() => void vi.useRealTimers())

async function show(input: Partial<ItemInput> = {}, host: Partial<OpenItemHost> = {}) {
  const { id } = await app.items.create({ title: '초고', ...input })
  const ignore = () => {}
  const detail = new OpenItem(id, app.items, {
    ...{ onChanged: ignore, onUnavailable: ignore, onClose: ignore },
    ...host,
  })
  detail.mount()
  const writes = new PropertyWrites(detail, app.items)
  const display = () => writes.show(detail.state.get().item!)
  await detail.reload()
  display()
  detail.state.subscribe(display)
  return {
    id,
    detail,
    writes,
    get error() {
      return detail.state.get().error
    },
    get days() {
      return detail.state.get().inputs.days
    },
  }
}

it('two quick changes are both made; after a change from elsewhere, the next one is refused until that is shown', async () => {
  const shown = await show()
  const { id, writes } = shown
  expect(await Promise.all([writes.setPriority('high'), writes.setPriority('low')])).toEqual([true, true])
  expect((await app.stored(id)).priority).toBe('low')

  await app.items.setPriority(id, 'medium', 'low')
  expect(await writes.setPriority('high')).toBe(false)
  expect(shown.error).toBe('우선순위가 변경되었습니다. 다시 확인하세요')
  expect(await writes.setPriority('high')).toBe(true)
  expect(await app.stored(id)).toMatchObject({ priority: 'high' })
})

it('a second click on the check box is ignored while the first is being saved', async () => {
  const { id, writes } = await show()
  await Promise.all([writes.toggle(), writes.toggle()])
  expect(await app.stored(id)).toMatchObject({ done: true })
  await writes.toggle()
  expect(await app.stored(id)).toMatchObject({ done: false })
})

it('after midnight, a click on yesterday’s check mark does not complete today’s occurrence', async () => {
  vi.setSystemTime(new Date(2026, 2, 12, 23, 50))
  const { id, writes } = await show({ title: '초고 매일' })
  await writes.toggle()
  vi.setSystemTime(new Date(2026, 2, 13, 0, 0, 20))
  const toggled = async () => {
    await writes.toggle()
    return (await app.items.get(id))!.done
  }
  app.pass(24 * 60)
  expect([await toggled(), await toggled()]).toEqual([false, true])
})

it('setting the start and the end time at once keeps both', async () => {
  const { id, writes } = await show({ dueDate: '2026-03-12' })
  await Promise.all([writes.setStartTime('14:00'), writes.setEndTime('15:30')])
  expect(await app.stored(id)).toMatchObject({ startTime: '14:00', endTime: '15:30' })
})

it('a new start keeps the end, unless it reaches that', async () => {
  const { id, writes } = await show({ dueDate: '2026-03-12' })
  await writes.setStartTime('10:00')
  await writes.setEndTime('11:00')
  const endFrom = async (startTime: string) => {
    await writes.setStartTime(startTime)
    return (await app.stored(id)).endTime
  }
  expect([await endFrom('10:30'), await endFrom('12:00'), await endFrom('09:00')]).toEqual([
    '11:00',
    '12:30',
    '12:30',
  ])
})

it.each([
  ['3', 3, '3'],
  [' -2 ', -2, '-2'],
  ['１２', 12, '12'],
  ['', null, ''],
])('"%s" days from today', async (text, days, becomes) => {
  const today = dateKey(new Date())
  const shown = await show({ dueDate: addDays(today, 10) })
  shown.detail.editSchedule('days', text)
  await shown.writes.applyDays()
  expect((await app.stored(shown.id)).dueDate).toBe(days === null ? null : addDays(today, days))
  expect([shown.days, await shown.detail.leaveReason()]).toEqual([becomes, null])
})

it('a text that is not a number stays in the days field', async () => {
  const shown = await show({ dueDate: '2026-03-12' })
  shown.detail.editSchedule('days', '사흘')
  await shown.writes.applyDays()
  expect((await app.stored(shown.id)).dueDate).toBe('2026-03-12')
  expect(await shown.detail.leaveReason()).toBe('날짜 입력을 적용하거나 되돌리세요')
})

it('an unedited number of days keeps the date, even after midnight', async () => {
  const now = new Date()
  const dueDate = addDays(dateKey(now), 3)
  const shown = await show({ dueDate })
  vi.setSystemTime(now.setDate(now.getDate() + 1))
  await shown.writes.applyDays()
  expect((await app.stored(shown.id)).dueDate).toBe(dueDate)
  expect(shown.days).toBe('2')
})

it('a changed repeat rule is applied on leaving its field', async () => {
  const shown = await show()
  await shown.writes.leaveRecur()
  expect((await app.stored(shown.id)).recur).toBeNull()
  shown.detail.editSchedule('recur', ' 매주 월수금 ')
  await shown.writes.leaveRecur()
  expect((await app.stored(shown.id)).recur).toBe('매주 월수금')
  expect(shown.detail.state.get().inputs.recur).toBe('매주 월수금')
  shown.detail.editSchedule('recur', '가끔')
  await shown.writes.leaveRecur()
  expect(shown.error).toBe('반복은 매일 / 매주 월수금 / 매월 15일 / 완료 후 90일 형식입니다')
  expect(shown.detail.state.get().inputs.recur).toBe('가끔')
})

it('an open timebox and a half-typed tag refuse only a change that hides the timeboxes', async () => {
  const { id, writes, detail } = await show({}, { canLeaveTimeboxes: () => false, canLeaveTags: () => false })
  expect(await Promise.all([writes.setDeadline('2026-12-31'), writes.setDue('2026-03-20')])).toEqual([
    true,
    true,
  ])
  detail.editSchedule('recur', '매일')
  await writes.applyRecur()
  expect(await writes.setKind('note')).toBe(false)
  expect(await app.stored(id)).toMatchObject({
    ...{ deadlineDate: '2026-12-31', dueDate: '2026-03-20' },
    ...{ recur: null, kind: 'task' },
  })
  expect(detail.state.get().inputs.recur).toBe('매일')
})

it('a note stays in its vesk while the user turns passages of it into tasks', async () => {
  const { id: vesk } = await app.workspaces.create('여름호')
  const shown = await show({ kind: 'note' }, { extraction: () => '고르던 할 일이 있습니다' })
  expect(await shown.writes.assign(vesk)).toBe(false)
  expect([(await app.stored(shown.id)).workspaceId, shown.error]).toEqual([null, '고르던 할 일이 있습니다'])
})
