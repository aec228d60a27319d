import { beforeEach, expect, test } from 'vitest'
import { openTestVesks, type TestVesks } from '#main/vesks/testing.ts'
import type { TaskState } from '#shared/records/task-state.ts'
import { SqliteTaskStateRepo } from './task-state-repository.ts'

let here: TestVesks
let vesk: string
beforeEach(async () => {
  here = await openTestVesks()
  vesk = (await here.workspaces.create('논문')).id
})

const names = async () => (await here.states.list(vesk)).map(({ name }) => name)
const seen = ({ name, sortOrder, updatedAt }: TaskState) => ({ name, sortOrder, updatedAt })

test('a vesk has up to ten states with different names, which also differ from to-do and done', async () => {
  const [first] = await here.states.list(vesk)
  const at = here.clock.now().toISOString()
  expect(await here.states.create(vesk, ' Review ')).toEqual({
    ...{ id: expect.any(String), workspaceId: vesk, name: 'Review', sortOrder: 1 },
    ...{ createdAt: at, updatedAt: at, deletedAt: null },
  })
  for (const taken of [' To Do ', '완료', 'REVIEW', '진행 중']) {
    await expect(here.states.create(vesk, taken)).rejects.toThrow('상태 이름이 겹칩니다')
  }
  for (const unfit of [' ', '가'.repeat(41)]) {
    await expect(here.states.create(vesk, unfit)).rejects.toThrow('상태 이름은 1–40자로 입력하세요')
  }
  for (let count = 3; count <= 10; count++) await here.states.create(vesk, `${count}`)
  await expect(here.states.create(vesk, '11')).rejects.toThrow('사이 상태는 베스크마다 10개까지')

  await here.states.remove(first!.id, { seen: seen(first!), moveTo: { kind: 'todo' } })
  expect(await here.states.create(vesk, '진행 중')).toMatchObject({ sortOrder: 10 })
})

test('a rename may change only the case, but does not overwrite a name that changed meanwhile', async () => {
  const { id } = await here.states.create(vesk, 'Review')
  expect(await here.states.rename(id, 'review', 'Review')).toMatchObject({ name: 'review' })
  await expect(here.states.rename(id, 'Reading', 'Review')).rejects.toThrow('작업 상태가 변경되었습니다')
  await expect(here.states.rename(id, '진행 중', 'review')).rejects.toThrow('상태 이름이 겹칩니다')
  expect(await names()).toEqual(['진행 중', 'review'])
})

test('a state can be swapped with its neighbour', async () => {
  const { id: b } = await here.states.create(vesk, 'b')
  const { id: c } = await here.states.create(vesk, 'c')
  const [a] = await here.states.list(vesk)
  const order = [a!.id, b, c]
  const before = await here.rows('task_states')
  await here.states.move(a!.id, -1, order)
  await expect(here.states.move(c, -1, [a!.id, c, b])).rejects.toThrow('작업 상태가 변경되었습니다')
  await expect(here.states.move(c, 0 as 1, order)).rejects.toThrow('상태 순서를 확인하세요')
  expect(await here.rows('task_states')).toEqual(before)

  const updatedAt = here.pass(1)
  await here.states.move(c, -1, order)
  expect(await here.states.list(vesk)).toMatchObject([
    { name: '진행 중', sortOrder: 0, updatedAt },
    { name: 'c', sortOrder: 1, updatedAt },
    { name: 'b', sortOrder: 2, updatedAt },
  ])
})

test('the tasks of a removed state get the state that the user chooses', async () => {
  const [from] = await here.states.list(vesk)
  const to = await here.states.create(vesk, '검토')
  const elsewhere = await here.workspaces.create('독서')
  const [foreign] = await here.states.list(elsewhere.id)
  const filed = { workspaceId: vesk, stateId: from!.id }
  await here.addTask('open', filed)
  await here.addTask('done', { ...filed, done: true })
  await here.addTask('trashed', { ...filed, deletedAt: here.clock.now().toISOString() })
  const refused = [
    [{ seen: seen(from!), moveTo: { kind: 'state', id: from!.id } }, '옮길 상태를 골라 주세요'],
    [{ seen: seen(from!), moveTo: { kind: 'state', id: foreign!.id } }, '옮길 상태를 골라 주세요'],
    [{ seen: seen(from!), moveTo: { kind: 'done' } }, '옮길 상태를 골라 주세요'],
    [{ seen: { ...seen(from!), name: 'x' }, moveTo: { kind: 'todo' } }, '작업 상태가 변경되었습니다'],
  ] as const
  for (const [input, message] of refused) {
    await expect(here.states.remove(from!.id, input as never)).rejects.toThrow(message)
  }

  await here.states.remove(from!.id, { seen: seen(from!), moveTo: { kind: 'state', id: to.id } })
  expect((await here.rows('items')).map(({ id, state_id }) => [id, state_id])).toEqual([
    ['open', to.id],
    ['done', null],
    ['trashed', from!.id],
  ])
  expect(await names()).toEqual(['검토'])
})

test('to-do and done can get other names, and their usual ones back', async () => {
  const none = { todo: null, done: null }
  const named = await here.states.setLabels(vesk, { todo: ' 읽을 것 ', done: '', seen: none })
  expect(named).toMatchObject({ todoLabel: '읽을 것', doneLabel: null })
  // The usual name can now be used for a state.
  await here.states.create(vesk, '할 일')

  const now = { todo: '읽을 것', done: null }
  const refused = [
    [{ ...none, seen: none }, '작업 상태가 변경되었습니다'],
    [{ ...none, seen: now }, '상태 이름이 겹칩니다'],
    [{ todo: '완료', done: null, seen: now }, '상태 이름이 겹칩니다'],
    [{ todo: 'x', seen: now }, '상태 이름은 1–40자로 입력하세요'],
  ] as const
  for (const [labels, message] of refused) {
    await expect(here.states.setLabels(vesk, labels as never)).rejects.toThrow(message)
  }
  expect(await here.workspaceRepo.get(vesk)).toEqual(named)
})

test('fields that a newer version hides stay hidden', async () => {
  const hide = async (stored: string | null, fields: string[]) => {
    await here.db.execute('UPDATE workspaces SET hidden_fields = ?', [stored])
    return (await here.states.setHiddenFields(vesk, fields, stored)).hiddenFields
  }
  expect(await hide(null, ['schedule'])).toBe('["schedule"]')
  expect(await hide('["mood","schedule"]', ['recur'])).toBe('["mood","recur"]')
  expect(await hide('damaged', ['recur', 'recur'])).toBe('["recur"]')
  await expect(hide(null, ['mood'])).rejects.toThrow('숨길 칸을 확인하세요')
  await expect(here.states.setHiddenFields(vesk, [], '[]')).rejects.toThrow('숨김 설정이 변경되었습니다')
  const many = JSON.stringify(Array.from({ length: 20 }, (_, index) => `new ${index}`))
  await expect(hide(many, ['recur'])).rejects.toThrow('숨김 설정은 20개까지')
})

test('states can be read once they have first been downloaded, and from then on', async () => {
  await here.db.execute('DELETE FROM kv')
  let synced = false
  const states = new SqliteTaskStateRepo(here.db, () => synced)
  await expect(states.list()).rejects.toThrow('작업 상태를 동기화하고 있어요')
  expect(await here.rows('kv')).toEqual([])
  synced = true
  expect(await states.list()).toHaveLength(1)
  synced = false
  expect(await states.list()).toHaveLength(1)
})
