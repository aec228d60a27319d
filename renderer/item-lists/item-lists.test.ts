import { randomUUID } from 'node:crypto'
import { expect, onTestFinished, test } from 'vitest'
import { DAY, openTestItems, type TestItems } from '#main/items/testing.ts'
import { download, openTestAccount } from '#main/sync/testing.ts'
import { encodeBody } from '#shared/body/envelope.ts'
import { plainBody } from '#shared/body/plain-text.ts'
import { BodySamples } from '#shared/body/samples.ts'
import { addDays, dateKey } from '#shared/dates/date-key.ts'
import type { Item } from '#shared/records/item.ts'
import type { CalendarTask } from '#shared/records/item-list.ts'
import { dice } from '#tests/support/dice.ts'
import { noteLabel, notePreview } from '../view/notes.ts'
import { byText } from '../view/order.ts'
import { ItemLists } from './item-lists.ts'

/** A window's lists; `received` counts the items that were sent to it. */
function openWindow({ items }: TestItems) {
  const traffic = { received: 0 }
  const lists = new ItemLists({
    async listChanges(scope, since) {
      const changes = await items.listChanges(scope, since)
      traffic.received += changes.rows.length
      return structuredClone(changes)
    },
    async searchTasks(search, since) {
      const found = await items.searchTasks(search, since)
      traffic.received += found.tasks.length
      return structuredClone(found)
    },
  })
  return Object.assign(lists, { traffic })
}

test.each([1, 2, 3])('kept lists always equal a full read after random changes (seed %i)', async seed => {
  const account = await openTestAccount()
  onTestFinished(account.end)
  const app = await openTestItems(account.db)
  const { items, clock } = app
  const random = dice(seed)
  const pick = <Value>(...values: Value[]): Value => values[random(values.length)]!
  const vesks = [(await app.workspaces.create('업무')).id, (await app.workspaces.create('학습')).id]
  const ids: string[] = []
  const anyId = () => pick(...ids)
  const anyDay = () => addDays(dateKey(clock.now()), pick(0, 1, 300))
  const now = () => clock.now().toISOString()

  async function create() {
    const title = pick('보고서', '보고서 오늘 15:00', '운동 매일', '회의')
    const kind = pick('task', 'task', 'note' as const)
    ids.push((await items.create({ title, kind, workspaceId: pick(null, ...vesks) })).id)
  }
  async function receive(change: Parameters<typeof download>[1][number]) {
    // Otherwise the sync client would remove the rows made here, which no server lists.
    await account.db.execute('DELETE FROM ps_updated_rows')
    await download(account.sync, [change])
  }
  function downloadItem(id: string) {
    const done = random(2)
    const row = { kind: 'task', title: '받은 보고서', workspace_id: pick(null, ...vesks), due_date: anyDay() }
    // With old times, as from a device that was offline.
    const times = { created_at: '2026-03-01T00:00:00.000Z', updated_at: '2026-03-01T00:00:00.000Z' }
    const finished = { done, completed_at: done ? pick(now(), times.created_at) : null }
    return receive({ table: 'items', id, row: { ...row, ...times, ...finished } })
  }
  function planTimebox() {
    const start = `${anyDay()}T03:00:00.000Z`
    const end = start.replace('T03', 'T04')
    return items.saveTimebox({ id: randomUUID(), itemId: anyId(), start, end, seen: null })
  }
  const edits = [
    create,
    () => items.toggle(anyId()),
    () => items.toggle(anyId()),
    () => items.setBody(anyId(), pick('**보고**서 초안', '보통의 고운 서랍', '')),
    () => items.setDue(anyId(), pick(null, anyDay())),
    () => items.assign(anyId(), pick(null, ...vesks)),
    () => items.setKind(anyId(), pick('task', 'note')),
    () => items.remove(anyId()),
    () => items.restore(anyId(), null),
    () => items.purge(anyId()),
    planTimebox,
  ]
  const events = [
    () => downloadItem(anyId()),
    () => downloadItem(ids[ids.push(randomUUID()) - 1]!),
    () => receive({ table: 'items', id: anyId() }),
    async () => {
      const [block] = await items.listTimeboxes()
      if (block) await items.removeTimebox(block.id, block)
    },
    async () => void app.pass(pick(1, 1, DAY / 2)),
  ]
  // Many edits are refused, such as restoring an item that isn't in the trash.
  const edit = () => pick<() => Promise<unknown>>(...edits)().catch(() => {})

  // Nothing is ever placed at the edge of this range, where the lists have a margin.
  const days = { first: '2026-02-01', end: '2026-09-01' }
  async function expectFullRead(window: ItemLists) {
    const all = await items.list()
    // No body here has more than one line.
    const summaries = all.map(({ body, bodyDoc, ...item }) => {
      return { ...item, firstLines: item.kind === 'task' || !body ? [] : [plainBody({ body })] }
    })
    expect(await window.readItems()).toEqual(summaries)
    expect(await window.readVeskItems(vesks[0]!)).toEqual(all.filter(item => item.workspaceId === vesks[0]))

    const [tasks, timeboxes] = [await items.calendarTasks(), await items.listTimeboxes()]
    const daysOf = ({ id, dueDate }: Item) => [
      ...(dueDate ? [dueDate] : []),
      ...timeboxes.filter(({ itemId }) => itemId === id).map(({ start }) => start),
    ]
    const timeboxesOf = (shown: Item[]) =>
      timeboxes.filter(({ itemId }) => shown.some(({ id }) => id === itemId))
    const inRange = (task: Item) => daysOf(task).some(day => day < days.end)
    const shown = tasks.filter(inRange)
    const layer = await window.readTaskLayer(days)
    expect(layer.timeboxes).toEqual(timeboxesOf(shown))
    expectSame(layer.tasks, shown)

    const withPanel = await window.readTaskLayer({ ...days, unscheduled: true })
    expectSame(
      withPanel.tasks,
      tasks.filter(task => inRange(task) || (!task.done && !(task.dueDate && task.startTime))),
    )

    const found = tasks.filter(
      task => daysOf(task).length > 0 && /보고(\*\*)?서/.test(task.title + task.body),
    )
    const results = await window.readTaskLayer({ query: ' 보고서 ', where: 'all', pages: 1 })
    expect(results.tasks.toSorted(byId)).toMatchObject(
      found.sort(byId).map(({ id, title, updatedAt }) => ({ id, title, updatedAt })),
    )
    expect(results.timeboxes.toSorted(byId)).toEqual(timeboxesOf(found).sort(byId))
    expect(results.more).toBe(false)
  }

  const windows = [openWindow(app), openWindow(app)]
  for (let made = 0; made < 6; made++) await create()
  for (let step = 0; step < 150; step++) {
    // Both windows write while one of them reads.
    await Promise.all([edit(), pick(...windows).readItems(), edit()])
    await pick<() => Promise<unknown>>(...events)()
    await expectFullRead(pick(...windows))
  }
  expect(dateKey(clock.now()) > '2026-03-03', 'several midnights have passed').toBe(true)
})

const byId = (a: { id: string }, b: { id: string }) => byText(a.id, b.id)

/** The calendar gets a part of each record. All tasks here have a title. */
const expectSame = (listed: CalendarTask[], whole: Item[]) =>
  expect(whole.map(task => ({ ...task, firstLines: [] }))).toMatchObject(listed)

test('only changed items are sent, and the others stay the same objects', async () => {
  const app = await openTestItems()
  for (const title of ['a', 'b', 'c']) await app.addTask(title)
  const window = openWindow(app)
  const first = await window.readItems()
  expect(await window.readItems()).toBe(first)

  await app.items.toggle('a')
  const [b, c, a] = await window.readItems()
  expect(a).toMatchObject({ id: 'a', done: true })
  expect([b === first[1], c === first[2], window.traffic.received]).toEqual([true, true, 4])
})

test('an open search of more than a page gets only changed tasks, each once, wherever they are moved', async () => {
  const app = await openTestItems()
  const dayOf = (at: number) => addDays('2020-01-01', at)
  for (let at = 0; at < 1100; at++) await app.addTask(`회의 ${at}`, { dueDate: dayOf(at) })
  const window = openWindow(app)
  const search = { query: '회의', where: 'all', pages: 1 }
  const titles = async () => (await window.readTaskLayer(search)).tasks.map(({ title }) => title)
  const first = await titles()
  expect([first.length, window.traffic.received]).toEqual([1000, 1000])

  await app.items.create({ title: '회의록', kind: 'note' })
  await app.items.setDue('회의 0', dayOf(1050))
  await app.items.setDue('회의 1099', dayOf(1))
  await app.items.remove('회의 1')
  await app.items.rename('회의 2', '면담')
  expect(await titles()).toEqual([...first.slice(3), '회의 1099', '회의 0'])
  expect(window.traffic.received).toBe(1002)

  await app.db.execute('UPDATE items SET deleted_at = ? WHERE due_date < ?', [dayOf(0), dayOf(1090)])
  expect(await titles()).toEqual(Array.from({ length: 9 }, (_, at) => `회의 ${1090 + at}`))
})

test('a note without its body has the same name and preview', async () => {
  const app = await openTestItems()
  const samples = new BodySamples(1)
  const notes: Item[] = []
  for (let at = 100; at < 400; at++) {
    const { body, bodyDoc } = encodeBody(samples.doc())
    notes.push(await app.addTask(`${at}`, { kind: 'note', title: '', body, ...(bodyDoc && { bodyDoc }) }))
  }
  const shown = (note: Parameters<typeof noteLabel>[0]) => [noteLabel(note), notePreview(note, 6)]
  expect((await openWindow(app).readItems()).map(shown)).toEqual(notes.map(shown))
})

test('a read that fails loses no change', async () => {
  const app = await openTestItems()
  for (const title of ['a', 'b']) await app.addTask(title)
  const window = openWindow(app)
  await window.readItems()
  await app.items.rename('a', 'renamed')
  await app.db.execute('ALTER TABLE items RENAME TO moved')
  await expect(window.readItems()).rejects.toThrow('no such table')
  await app.db.execute('ALTER TABLE moved RENAME TO items')
  expect((await window.readItems()).map(({ title }) => title)).toEqual(['renamed', 'b'])
})

test('when another device purges a vesk, its list is empty and its items have no vesk', async () => {
  const account = await openTestAccount()
  onTestFinished(account.end)
  const app = await openTestItems(account.db)
  const [workspaceId, at] = [randomUUID(), app.clock.now().toISOString()]
  const row = { name: '업무', sort_order: 0, created_at: at, updated_at: at }
  await download(account.sync, [{ table: 'workspaces', id: workspaceId, row }])
  await app.items.create({ title: '보고서', workspaceId })
  const window = openWindow(app)
  expect([await window.readVeskItems(workspaceId), await window.readItems()]).toMatchObject([
    [{}],
    [{ workspaceId }],
  ])

  // No statement names the item: its foreign key changes it.
  await account.db.execute('DELETE FROM ps_updated_rows')
  await download(account.sync, [{ table: 'workspaces', id: workspaceId }])
  expect(await window.readVeskItems(workspaceId)).toEqual([])
  expect(await window.readItems()).toMatchObject([{ title: '보고서', workspaceId: null }])
})

test('an item has no vesk or section once these are deleted elsewhere, though its row is unchanged', async () => {
  const account = await openTestAccount()
  onTestFinished(account.end)
  const app = await openTestItems(account.db)
  const { id: workspaceId } = await app.workspaces.create('업무')
  const { id: sectionId } = await app.items.createSection(workspaceId, '기획')
  await app.items.create({ title: '보고서', workspaceId, sectionId })
  const window = openWindow(app)
  const read = async () => [await window.readItems(), await window.readVeskItems(workspaceId)]
  expect(await read()).toMatchObject([[{ sectionId }], [{ sectionId }]])

  const at = app.pass(1)
  const row = { sort_order: 0, created_at: at, updated_at: at, deleted_at: at }
  const receive = async (table: string, id: string, change: object) => {
    await account.db.execute('DELETE FROM ps_updated_rows')
    await download(account.sync, [{ table, id, row: { ...row, ...change } }])
  }
  await receive('task_sections', sectionId, { name: '기획', workspace_id: workspaceId })
  expect(await read()).toMatchObject([[{ workspaceId, sectionId: null }], [{ sectionId: null }]])
  await receive('workspaces', workspaceId, { name: '업무' })
  expect(await read()).toMatchObject([[{ workspaceId: null, sectionId: null }], []])
})
