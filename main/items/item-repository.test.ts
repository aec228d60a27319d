import { beforeEach, expect, test } from 'vitest'
import { SqliteGroupRepo } from '#main/vesks/group-repository.ts'
import { openTestItems, type TestItems } from './testing.ts'

let app: TestItems
beforeEach(async () => {
  app = await openTestItems()
})

const TAG = '3F2C1A9E-0b7d-4c55-9a11-6e2f0c8d4b21'

test.each([
  ['none at all', null],
  ['another spelling', `[ "${TAG}" ]`],
])('a stored tag list of %s stays as it is while the tags do', async (_, text) => {
  const { id } = await app.addTask('보고서')
  await app.db.execute('UPDATE items SET tag_ids = ? WHERE id = ?', [text, id])

  const item = await app.stored(id)
  await app.repo.update({ ...item, title: '긴 보고서' })
  expect(await app.rows('items')).toMatchObject([{ title: '긴 보고서', tag_ids: text }])
})

test('an unreadable field of a row reads as empty, hides no other, and keeps its stored value until it is changed', async () => {
  const { id } = await app.addTask('보고서')
  await app.addTask('회의')
  const many = JSON.stringify(Array.from({ length: 21 }, (_, n) => TAG.replace('21', String(n + 10))))
  await app.db.execute("UPDATE items SET priority = 'high', kind = 'note', note_origin = '{' WHERE id = ?", [
    id,
  ])
  for (const [text, count] of [
    ['[1]', 0],
    ['{', 0],
    [many, 21],
  ] as const) {
    await app.db.execute('UPDATE items SET tag_ids = ? WHERE id = ?', [text, id])
    const [item] = await app.repo.list()
    expect(item).toMatchObject({ id, priority: null })
    expect([item!.tagIds.length, item!.noteOrigin]).toEqual([count, undefined])
    await app.repo.update({ ...item!, title: '긴 보고서' })
    expect(await app.rows('items')).toMatchObject([{ tag_ids: text, note_origin: '{' }, { title: '회의' }])
  }
})

test('tasks created at one moment keep their order, and others of equal time are sorted alike on every device', async () => {
  const titles = Array.from({ length: 8 }, (_, n) => `작업 ${n}`)
  for (const title of titles) await app.items.create({ title })
  expect((await app.repo.list()).map(({ title }) => title)).toEqual(titles)

  const at = '2026-03-01T00:00:00.000Z'
  const ids = ['c', 'a', 'b']
  const stamps = { created_at: at, updated_at: at }
  const insert = (table: string, row: Record<string, string>) =>
    app.db.execute(
      `INSERT INTO ${table} (${Object.keys(row)}) VALUES (${Object.keys(row).map(() => '?')})`,
      Object.values(row),
    )
  for (const id of ids) {
    await insert('workspace_groups', { id, name: '묶음', ...stamps })
    await insert('items', { id, kind: 'note', title: '메모', ...stamps })
    await insert('items', { id: `${id}!`, kind: 'note', title: '버린 메모', ...stamps, deleted_at: at })
  }
  expect((await app.repo.list()).slice(0, 3).map(({ id }) => id)).toEqual(['a', 'b', 'c'])
  expect((await app.repo.listTrashed()).map(({ id }) => id)).toEqual(['a!', 'b!', 'c!'])
  expect((await new SqliteGroupRepo(app.db).list()).map(({ id }) => id)).toEqual(['a', 'b', 'c'])
})

test('instants that come back with six decimals read as they were sent', async () => {
  const { id: itemId } = await app.addTask('보고서')
  const block = {
    ...{ id: TAG, itemId, seen: null },
    ...{ start: '2026-03-05T10:00:00.000Z', end: '2026-03-05T11:00:00.000Z' },
  }
  await app.items.saveTimebox(block)
  const longer = (column: string) => `${column} = replace(${column}, '.000Z', '.000000Z')`
  await app.db.execute(`UPDATE task_timeboxes SET ${['start_at', 'end_at', 'created_at'].map(longer)}`)
  await app.db.execute(`UPDATE items SET ${['created_at', 'updated_at'].map(longer)}`)
  expect(await app.items.get(itemId)).toMatchObject({ createdAt: app.clock.now().toISOString() })
  const [seen] = await app.items.listTimeboxes()
  const end = '2026-03-05T12:00:00.000Z'
  expect(await app.items.saveTimebox({ ...block, end, seen: seen! })).toMatchObject({ end })
})

test('an edit uploads no completion that it has not changed: another device may have completed the next occurrence', async () => {
  const { id } = await app.addTask('보고서')
  const completedAt = '2026-03-12T09:00:00.123000+00:00'
  await app.db.execute('UPDATE items SET completed_at = ? WHERE id = ?', [completedAt, id])
  const item = await app.stored(id)
  await app.repo.update({ ...item, title: '긴 보고서' })
  expect(await app.rows('items')).toMatchObject([{ title: '긴 보고서', completed_at: completedAt }])
  await app.repo.update({ ...item, completedAt: null })
  expect(await app.rows('items')).toMatchObject([{ completed_at: null }])
})

test('an update without state and tags keeps both, and the origin and creation time never change', async () => {
  const noteOrigin = {
    version: 1,
    noteId: 'n',
    bodyRevision: 'a'.repeat(64),
    start: 0,
    end: 1,
    quote: '글',
  } as const
  const { stateId, tagIds, ...item } = await app.addTask('보고서', {
    stateId: 's',
    tagIds: [TAG],
    noteOrigin,
  })
  const { noteOrigin: _, ...other } = item
  await app.repo.update({ ...other, title: '새 제목', createdAt: '2020' })
  expect(await app.stored(item.id)).toEqual({ ...item, title: '새 제목', stateId, tagIds })
})

test('the first device to complete an occurrence keeps its row', async () => {
  const { id: itemId } = await app.addTask('운동')
  const first = { id: 'a', itemId, completedAt: '2026-03-02T09:00:00.000Z', round: '2026-03-02' }
  await app.repo.addCompletion(first)
  await app.repo.addCompletion({ ...first, id: 'b', completedAt: '2026-03-02T10:00:00.000Z' })
  expect(await app.repo.completions(itemId)).toEqual([first])
})
