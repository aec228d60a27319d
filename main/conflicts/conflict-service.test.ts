import { beforeEach, expect, test } from 'vitest'
import { openTestItems, type TestItems } from '#main/items/testing.ts'
import { SqliteConflictRepo } from './conflict-repository.ts'
import { ConflictService } from './conflict-service.ts'

let app: TestItems
let service: ConflictService
beforeEach(async () => {
  app = await openTestItems()
  service = new ConflictService({
    ...app,
    conflicts: new SqliteConflictRepo(app.db),
    itemRepo: app.repo,
    workspaces: app.workspaceRepo,
    transaction: work => app.db.transaction(work),
    deviceId: 'here',
  })
})

/** Records a conflict as the server does; texts are stored unchanged. */
const record = (table: string, rowId: string, mine: unknown, theirs: unknown = null, fields = '[]') =>
  app.db.execute(
    `INSERT INTO conflicts (id, table_name, row_id, device_id, fields, theirs, mine, created_at)
     VALUES (?, ?, ?, 'here', ?, ?, ?, '2026')`,
    [`${table}:${rowId}`, table, rowId, fields, ...[theirs, mine].map(given => text(given))],
  )
const text = (given: unknown) => (typeof given === 'string' ? given : JSON.stringify(given))

test('each conflict has a name to show, from the row itself or from the losing write', async () => {
  await app.addTask('live', { title: '살아 있는 일' })
  await app.addTask('note', { title: '', kind: 'note', body: '\n첫 줄' })
  const vesk = await app.workspaces.create('업무')
  const cases: [string, string, unknown, unknown, string, boolean][] = [
    ['items', 'live', { title: '다른 제목' }, null, '살아 있는 일', true],
    ['items', 'note', {}, null, '첫 줄', true],
    ['items', 'gone', { body: ' \n둘째' }, { title: ' ' }, '둘째', false],
    ['items', 'lost', {}, null, '제목 없음', false],
    ['workspaces', vesk.id, { name: '다른 이름' }, null, '업무', true],
    ['workspaces', 'gone', {}, { name: '학습' }, '학습', false],
    ['tags', 'a', {}, { name: '급함' }, '급함', false],
    ['tags', 'b', { name: ' ' }, { name: '급함' }, '태그', false],
    ['sessions', 'a', { workspace_name: '업무' }, null, '업무', false],
    ['vesk_cards', 'a', {}, null, '카드 순서', false],
    ['later_table', 'a', {}, null, 'later_table', false],
  ]
  for (const [table, rowId, mine, theirs] of cases) await record(table, rowId, mine, theirs)
  const views = await service.list()
  expect(new Map(views.map(({ id, subject, alive }) => [id, [subject, alive]]))).toEqual(
    new Map(cases.map(([table, rowId, , , subject, alive]) => [`${table}:${rowId}`, [subject, alive]])),
  )
  const stored = new Map(views.map(view => [view.id, view.stored]))
  expect(stored.get('items:live')).toMatchObject({ title: '살아 있는 일', deleted_at: null })
  expect(stored.get('later_table:a')).toBeNull()
})

test('a conflict about columns that only the app writes is resolved automatically', async () => {
  await record('sessions', 'a', {}, null, '["workspace_name"]')
  await record('vesk_cards', 'a', {}, null, '["position"]')
  const kept = [
    ['sessions', '["workspace_name","log"]'],
    ['tags', '["workspace_name"]'],
    ['items', '[]'],
    ['workspaces', 'damaged'],
  ]
  for (const [table, fields] of kept) await record(table!, 'b', {}, null, fields)
  await service.acknowledgeDerived()
  expect((await service.list()).map(({ tableName }) => tableName)).toEqual([
    'items',
    'sessions',
    'tags',
    'workspaces',
  ])
})

test('of several refused saves of a deleted note, only the last stays', async () => {
  const deleted = { title: '메모', body: '첫 줄', deleted_at: '2026' }
  const save = async (id: string, mine: object, theirs: object = deleted) => {
    await record('items', 'note', mine, theirs, JSON.stringify(Object.keys(mine)))
    await app.db.execute('UPDATE conflicts SET id = ?, created_at = ? WHERE id = ?', [id, id, 'items:note'])
  }
  await save('1', { body: '첫 줄\n둘째 줄' })
  await save('2', { title: '기차 메모' })
  await save('3', { body: '첫 줄\n둘째 줄\n셋째 줄' })
  await save('4', { body: '복원한 뒤의 글' }, { body: '첫 줄' })
  await save('5', { body: '다시 지운 뒤의 글' }, { ...deleted, deleted_at: '2027' })
  await service.acknowledgeDerived()
  expect((await service.list()).map(({ id }) => id)).toEqual(['2', '3', '4', '5'])
})

test('a damaged conflict can still be shown and resolved, also twice', async () => {
  await record('tags', 'a', '{', { user_id: 'me', name: '급함' }, '["name", 1]')
  const [shown] = await service.list()
  expect(shown).toMatchObject({ mine: {}, fields: ['name'], fromThisDevice: true })
  expect(shown!.theirs).toEqual({ name: '급함' })
  await service.resolve('tags:a')
  const again = app.pass(1)
  await service.resolve('tags:a')
  expect(await app.rows('conflicts')).toMatchObject([{ resolved_at: again }])
  expect(await service.list()).toEqual([])
  await expect(service.resolve('tags:b')).rejects.toThrow('충돌을 찾을 수 없습니다')
  await expect(service.restoreItem('tags:a')).rejects.toThrow('이미 처리한 충돌입니다')
})

test('a deleted item can be restored as a new one, from what both devices had', async () => {
  const theirs = {
    kind: 'task',
    title: '보고서',
    body: '글',
    workspace_id: 'gone',
    due_date: '2026-03-05',
    tag_ids: null,
  }
  await record('items', 'a', { op: 'PATCH', title: '긴 보고서', horizon: '2026' }, theirs)
  const item = await service.restoreItem('items:a')
  expect(item).toMatchObject({
    title: '긴 보고서',
    body: '글',
    workspaceId: null,
    dueDate: '2026-03-05',
    horizon: null,
  })
  expect([await app.items.list(), await service.list()]).toEqual([[item], []])

  await record('items', 'c', { op: 'PATCH', done: 1 }, { kind: 'task', title: '', body: '첫 줄\n글' })
  expect(await service.restoreItem('items:c')).toMatchObject({ title: '첫 줄', body: '첫 줄\n글' })

  // An item that was edited after the conflict and then deleted comes back as it was last.
  await app.addTask('edited', { title: '셋째 제목', body: '끝까지 쓴 글', deletedAt: '2026' })
  await record('items', 'edited', { title: '둘째 제목', body: '글' }, { title: '첫 제목' })
  expect(await service.restoreItem('items:edited')).toMatchObject({
    title: '셋째 제목',
    body: '끝까지 쓴 글',
  })
  // The trash still has this one, but the refused edit is only in the conflict.
  await app.addTask('refused', { title: '첫 제목', deletedAt: '2026' })
  await record('items', 'refused', { title: '둘째 제목' }, { title: '첫 제목', deleted_at: '2026' })
  expect(await service.restoreItem('items:refused')).toMatchObject({ title: '둘째 제목' })

  // Once the trash is emptied, the text of the last upload comes back, so the user is shown that one, too.
  await app.addTask('purged', { title: '', deletedAt: '2026' })
  await record('items', 'purged', { title: '둘째 제목' }, { title: '첫 제목', body: '글' }, '["title"]')
  expect((await service.list())[0]!.stored).toMatchObject({ title: '둘째 제목', body: '글' })
  expect(await service.restoreItem('items:purged')).toMatchObject({ title: '둘째 제목', body: '글' })

  await record('items', 'b', { title: '일' }, { tag_ids: '[1]' })
  expect(await service.restoreItem('items:b')).toMatchObject({ title: '일', tagIds: [] })
  await record('tags', 'a', {})
  await expect(service.restoreItem('tags:a')).rejects.toThrow('되살릴 수 있는 것은 항목뿐입니다')
  expect(await service.list()).toHaveLength(1)
})
