import { beforeEach, expect, test } from 'vitest'
import { type Item, STATUS_SEEN, type StatusChange } from '#shared/records/item.ts'
import { DAY, openTestItems, type TestItems } from './testing.ts'

let app: TestItems
let vesk: string
beforeEach(async () => {
  app = await openTestItems()
  vesk = (await app.workspaces.create('업무')).id
})

const done: StatusChange['to'] = { kind: 'done' }
const todo: StatusChange['to'] = { kind: 'todo' }
const seeing = (item: Item, to: StatusChange['to']): StatusChange => ({ to, seen: item })
const shown = async (id: string) => (await app.items.get(id))!

test.each([
  ['매일', '2026-02-27', '2026-03-03'],
  ['매일', '2026-03-03', '2026-03-04'],
  ['매주 수', null, '2026-03-04'],
  ['완료 후 90일', '2027-01-01', '2026-05-31'],
])('a task that repeats %s and was due %s comes round on %s', async (recur, dueDate, next) => {
  const { id } = await app.addTask('운동', { recur, dueDate, workspaceId: vesk, stateId: 's' })
  const lists = await app.items.toggle(id)
  expect(lists).toMatchObject({ open: [], doneToday: [{ id, done: true, dueDate: next, stateId: null }] })
  expect(await app.stored(id)).toMatchObject({ done: false })

  expect(await app.items.toggle(id)).toEqual(lists)
  app.pass(DAY)
  expect(await app.items.listRoom(vesk)).toMatchObject({ open: [{ id, done: false }], doneToday: [] })
  expect(await app.repo.completions(id)).toMatchObject([{ round: '2026-03-02' }])
})

test('a task whose rule this version cannot read is checked off like any other, and stays done', async () => {
  const { id } = await app.addTask('운동', { recur: '보름마다', dueDate: '2026-03-02' })
  await app.items.toggle(id)
  app.pass(DAY)
  expect(await shown(id)).toMatchObject({ done: true, dueDate: '2026-03-02' })
  expect(await app.items.setStatus(id, seeing(await shown(id), todo))).toMatchObject({ done: false })
  expect(await app.repo.completions(id)).toEqual([])

  await app.items.toggle(id)
  await app.items.toggle(id)
  expect(await shown(id)).toMatchObject({ done: false, dueDate: '2026-03-02' })
})

test('unchecking removes the completion that the check added, whichever day it is', async () => {
  const { id } = await app.addTask('보고서')
  await app.items.toggle(id)
  await app.items.toggle(id)
  const last = app.pass(5)
  await app.items.toggle(id)
  expect(await app.repo.completions(id)).toMatchObject([{ completedAt: last }])
  app.pass(DAY)
  await app.items.toggle(id)
  expect(await app.repo.completions(id)).toEqual([])
})

test('a task moves between to-do, a state of its vesk and done, and returns to the state it had', async () => {
  const state = (await app.states.list(vesk))[0]!.id
  const open = await app.addTask('보고서', { workspaceId: vesk })
  const moved = await app.items.setStatus(open.id, seeing(open, { kind: 'state', id: state }))
  const finished = await app.items.setStatus(open.id, seeing(moved, done))
  expect(finished).toMatchObject({ stateId: state, done: true })
  expect(await app.items.setStatus(open.id, seeing(finished, done))).toEqual(finished)
  expect(await app.items.toggle(open.id)).toMatchObject({ open: [{ stateId: state }] })

  await app.items.toggle(open.id)
  await app.states.remove(state, { seen: (await app.states.list(vesk))[0]!, moveTo: { kind: 'todo' } })
  expect(await app.items.toggle(open.id)).toMatchObject({ open: [{ stateId: null }] })
})

test.each<[string, (task: Item) => unknown, string]>([
  ['no change at all', () => null, '잘못된 작업 상태입니다'],
  ['a state without a name', task => seeing(task, { kind: 'state', id: '' }), '잘못된 작업 상태입니다'],
  [
    'a foreign state',
    task => seeing(task, { kind: 'state', id: 'x' }),
    '이 베스크의 작업 상태를 골라 주세요',
  ],
  ...STATUS_SEEN.map((field): [string, (task: Item) => unknown, string] => [
    `another ${field}`,
    task => ({ to: done, seen: { ...task, [field]: { kind: 'note', done: true }[field as 'done'] ?? 'x' } }),
    '작업 상태가 변경되었습니다. 다시 확인하세요',
  ]),
])('refuses a status change with %s', async (_, change, sentence) => {
  const task = await app.addTask('보고서', { workspaceId: vesk })
  const before = await app.everything()
  await expect(app.items.setStatus(task.id, change(task) as StatusChange)).rejects.toThrow(sentence)
  expect(await app.everything()).toEqual(before)
})

test("today's completion of a repeating task cannot be undone", async () => {
  const { id } = await app.addTask('운동', { recur: '매일' })
  await app.items.toggle(id)
  await expect(app.items.setStatus(id, seeing(await shown(id), todo))).rejects.toThrow(
    '반복 작업의 오늘 완료는 되돌릴 수 없습니다',
  )
})

test('until the task states of other devices are downloaded, no task can be checked off', async () => {
  const open = await app.addTask('보고서')
  const finished = await app.addTask('끝난 일', { done: true, completedAt: app.clock.now().toISOString() })
  app.sync.synced = false
  const before = await app.everything()
  for (const id of [open.id, finished.id])
    await expect(app.items.toggle(id)).rejects.toThrow('작업 상태를 동기화')
  expect(await app.items.setStatus(finished.id, seeing(finished, done))).toEqual(finished)
  expect(await app.everything()).toEqual(before)
})

test('a session offers what its vesk finished meanwhile, across midnight', async () => {
  const [early, late, tomorrow] = ['먼저', '밤에', '다음 날']
  for (const title of [tomorrow!, late!, early!]) await app.addTask(title, { workspaceId: vesk })
  await app.items.toggle(early!)
  const from = app.pass(1)
  await app.items.toggle(late!)
  app.pass(DAY)
  await app.items.toggle(tomorrow!)
  expect((await app.items.logCandidates(vesk, from)).map(item => item.title)).toEqual([late, tomorrow])
  expect(await app.items.logCandidates(vesk, 'soon')).toEqual([])
})
