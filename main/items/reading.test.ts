import { randomUUID } from 'node:crypto'
import { expect, test, vi } from 'vitest'
import { SqliteConflictRepo } from '#main/conflicts/conflict-repository.ts'
import { ConflictService } from '#main/conflicts/conflict-service.ts'
import { countedFrom } from '#main/database/trash-time.ts'
import { openTestAccount } from '#main/sync/testing.ts'
import { openTestItems } from './testing.ts'

test('a long list takes as many queries as a short one', async () => {
  const app = await openTestItems()
  const { db, items, cards, workspaces } = app
  const conflicts = new ConflictService({
    ...app,
    conflicts: new SqliteConflictRepo(db),
    itemRepo: app.repo,
    workspaces: app.workspaceRepo,
    transaction: work => db.transaction(work),
    deviceId: 'here',
  })
  const workspaceId = (await workspaces.create('업무')).id
  const began = app.clock.now().toISOString()

  async function oneMoreOfEach() {
    await items.createSection((await workspaces.create('학습')).id, '기획')
    await workspaces.addResource(workspaceId, 'file', '/plan.png', '')
    await cards.createNote(workspaceId, { title: '회의' })
    const { id } = await items.create({ title: '보고서', workspaceId })
    await items.saveTimebox({ id: randomUUID(), itemId: id, start: began, end: app.pass(1), seen: null })
    await items.toggle(id)
    await items.remove((await items.create({ title: '지운 일' })).id)
    await db.execute(
      `INSERT INTO conflicts (id, table_name, row_id, device_id, fields, mine, created_at)
       VALUES (?, 'items', ?, 'here', '[]', '{}', '')`,
      [id, id],
    )
  }
  const lists = [
    () => items.list(),
    () => items.listRoom(workspaceId),
    () => items.listRoomNotes(workspaceId),
    () => items.calendarTasks(),
    () => items.logCandidates(workspaceId, began),
    () => items.listSections(),
    () => items.listTimeboxes(),
    () => items.trashed(countedFrom(began)),
    () => cards.list(workspaceId),
    () => workspaces.list(),
    () => conflicts.list(),
  ]
  const spies = [vi.spyOn(db, 'getAll'), vi.spyOn(db, 'getOptional')]
  async function queries() {
    const counts: Record<string, number> = {}
    for (const list of lists) {
      await list() // the first read of a board also stores that it has no older layout
      vi.clearAllMocks()
      await list()
      counts[String(list)] = spies.flatMap(spy => spy.mock.calls).length
    }
    return counts
  }

  await oneMoreOfEach()
  const short = await queries()
  for (let count = 0; count < 5; count++) await oneMoreOfEach()
  expect(await queries()).toEqual(short)
})

test('while a vesk is being deleted, tasks are listed as they were and none is added to it', async context => {
  const account = await openTestAccount()
  context.onTestFinished(account.end)
  const { db, items, workspaces } = await openTestItems(account.db)
  const workspaceId = (await workspaces.create('업무')).id
  const task = await items.create({ title: '보고서', workspaceId })

  // Pauses after the tasks have lost their vesk and before the vesk itself is deleted.
  const [halfway, goOn] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const execute = db.execute.bind(db)
  db.execute = async (sql, params) => {
    if (sql.startsWith('UPDATE workspaces SET deleted_at')) {
      halfway.resolve()
      await goOn.promise
    }
    return execute(sql, params)
  }
  const deleting = workspaces.delete(workspaceId)
  await halfway.promise
  const adding = items.add(workspaceId, '늦은 일').catch(failure => failure.message)
  const meanwhile = await items.list()
  goOn.resolve()
  await deleting

  expect(meanwhile).toEqual([task])
  expect(await adding).toBe('베스크를 찾을 수 없습니다')
  expect(await items.list()).toMatchObject([{ id: task.id, workspaceId: null }])
})

test('a task ticked off on one device and made a note on another stays listed as a note', async () => {
  const app = await openTestItems()
  const { id } = await app.items.create({ title: '회의', kind: 'note' })
  await app.db.execute('UPDATE items SET done = 1, completed_at = ?', [app.pass(0)])
  app.pass(48 * 60)
  expect(await app.items.list()).toMatchObject([{ id, done: false, completedAt: null }])
})
