import { beforeEach, expect, test } from 'vitest'
import type { Item } from '#shared/records/item.ts'
import { dice } from '#tests/support/dice.ts'
import { DAY, openTestItems, type TestItems } from './testing.ts'

let app: TestItems
let vesks: string[]
beforeEach(async () => {
  app = await openTestItems()
  vesks = []
  for (const name of ['업무', '학습']) vesks.push((await app.workspaces.create(name)).id)
})

const BLOCK = { start: '2026-03-05T09:00:00.000Z', end: '2026-03-05T09:30:00.000Z' }

/** A task with everything that it can lose, in the first vesk. */
async function fullTask() {
  const workspaceId = vesks[0]!
  const section = await app.items.createSection(workspaceId, '본문')
  const state = await app.states.create(workspaceId, '검토 중')
  const { id } = await app.addTask('8a0f3cde-1111-4222-8333-444455556666', {
    ...{ title: '보고서', workspaceId, sectionId: section.id, stateId: state.id, priority: 'high' },
    ...{ dueDate: '2026-03-05', startTime: '15:00', endTime: '18:00', deadlineDate: '2026-03-09' },
  })
  await app.items.saveTimebox({ ...BLOCK, id: `b${id.slice(1)}`, itemId: id, seen: null })
  return { id, section }
}

const kept = async (id: string) => {
  const { updatedAt: _, ...item } = await app.stored(id)
  const blocks = (await app.items.listTimeboxes(id)).map(({ start, end }) => [start, end])
  return { item, blocks }
}

/** Steps away, each with the step back to the values of `item`. */
const DETOURS: ((id: string, item: Item) => [away: () => Promise<unknown>, back: () => Promise<unknown>])[] =
  [
    (id, { dueDate, horizon }) => [
      () => app.items.place(id, null, '2026-W12'),
      () => app.items.place(id, dueDate, horizon),
    ],
    (id, { dueDate, horizon }) => [
      () => app.items.place(id, null, null),
      () => app.items.place(id, dueDate, horizon),
    ],
    (id, { horizon }) => [() => app.items.setHorizon(id, '2027'), () => app.items.setHorizon(id, horizon)],
    (id, { dueDate, horizon }) => [
      () => app.items.setDue(id, null),
      () => (dueDate ? app.items.setDue(id, dueDate) : app.items.setHorizon(id, horizon)),
    ],
    (id, { workspaceId }) => [() => app.items.assign(id, vesks[1]!), () => app.items.assign(id, workspaceId)],
    (id, { workspaceId }) => [() => app.items.assign(id, null), () => app.items.assign(id, workspaceId)],
    id => [() => app.items.setKind(id, 'note'), () => app.items.setKind(id, 'task')],
  ]

test.each([1, 2, 3, 4, 5, 6])('any detour taken back leaves the task as it was (seed %i)', async seed => {
  const random = dice(seed)
  const { id } = await fullTask()
  const before = await kept(id)
  async function wander(depth: number) {
    const item = await app.stored(id)
    if (item.kind === 'note') return
    const here = await kept(id)
    const [away, back] = DETOURS[random(DETOURS.length)]!(id, item)
    await away()
    for (let more = depth && random(3); more > 0; more--) await wander(depth - 1)
    app.pass(1)
    await back()
    expect([depth, away.toString(), await kept(id)]).toEqual([depth, away.toString(), here])
  }
  for (let round = 0; round < 15; round++) await wander(3)
  expect(await kept(id)).toEqual(before)
})

test('an end returns with its start, but no horizon with a cleared date', async () => {
  const { id } = await fullTask()
  await app.items.setTime(id, null, '18:00')
  expect(await app.stored(id)).toMatchObject({ startTime: null, endTime: null })
  expect(await app.items.setTime(id, '15:00', null)).toMatchObject({ endTime: '18:00' })

  for (const setDate of [
    () => app.items.setDue(id, '2026-03-06'),
    () => app.items.place(id, '2026-03-06', null),
  ]) {
    await app.items.place(id, null, '2026-W12')
    await setDate()
    expect(await app.items.setDue(id, null)).toMatchObject({ dueDate: null, horizon: null })
  }
})

test('a note without a title has none again after it was a task, unless it was renamed', async () => {
  const body = '장보기\n우유'
  for (const title of ['', '시장']) {
    const { id } = await app.items.create({ title: '', kind: 'note', body })
    await app.items.setKind(id, 'task')
    if (title) await app.items.rename(id, title)
    expect(await app.items.setKind(id, 'note')).toMatchObject({ title, body })
  }
})

type Step = (id: string, section: { id: string }) => Promise<unknown>
const none = { dueDate: null, startTime: null }

test.each<[string, Step[], Partial<Item>]>([
  ['a day later', [id => app.items.setHorizon(id, '2027'), async () => app.pass(DAY)], none],
  [
    'by a drop on "someday"',
    [id => app.items.setHorizon(id, '2027'), id => app.items.place(id, null, null)],
    none,
  ],
  [
    'after another device gave it a date',
    [
      id => app.items.setHorizon(id, '2027'),
      id => app.db.execute("UPDATE items SET due_date = '2026-04-01' WHERE id = ?", [id]),
    ],
    { dueDate: '2026-04-01', startTime: null },
  ],
  [
    'to a vesk whose section was deleted',
    [
      id => app.items.assign(id, vesks[1]!),
      async (_, section) => {
        const seen = (await app.items.listSections()).find(({ id }) => id === section.id)!
        await app.items.removeSection(section.id, seen)
      },
      id => app.items.assign(id, vesks[0]!),
    ],
    { sectionId: null, startTime: '15:00' },
  ],
  [
    'after the note was moved to another vesk',
    [
      id => app.items.setKind(id, 'note'),
      id => app.items.assign(id, vesks[1]!),
      id => app.items.setKind(id, 'task'),
    ],
    { sectionId: null, stateId: null, dueDate: '2026-03-05', startTime: '15:00' },
  ],
])('going back %s restores only what is still right', async (_, steps, expected) => {
  const { id, section } = await fullTask()
  for (const step of steps) await step(id, section)
  await app.items.setHorizon(id, null)
  expect(await app.stored(id)).toMatchObject(expected)
})
