import { beforeEach, expect, test } from 'vitest'
import { countedFrom } from '#main/database/trash-time.ts'
import { openTestVesks, type TestVesks } from '#main/vesks/testing.ts'
import { sessionAverage } from './session-repository.ts'

const SINCE = '2026-01-01T00:00:00.000Z'

let here: TestVesks
let vesk: string
beforeEach(async () => {
  here = await openTestVesks()
  vesk = (await here.workspaces.create('논문')).id
})

test('a task without a title is recorded under its first line', async () => {
  const task = await here.addTask('t', { title: '', body: '첫 줄\n둘째 줄', workspaceId: vesk })
  const { session } = await here.sessions.start(vesk)
  await here.sessions.recordTask(session.id, task.id, [])
  expect(await here.sessions.taskWork(task.id)).toMatchObject([{ title: '첫 줄' }])
})

test('a blank title that is already stored doesn’t make the session lose its intervals', async () => {
  const { session } = await here.sessions.start(vesk)
  const interval = { itemId: 't', title: '', startedAt: session.startedAt, stoppedAt: null }
  await here.db.execute('UPDATE sessions SET task_intervals = ?', [JSON.stringify([interval])])
  const stoppedAt = here.pass(5)
  await here.sessions.stop(session.id, '')
  expect(await here.sessions.taskWork('t')).toMatchObject([{ startedAt: session.startedAt, stoppedAt }])
})

test('instants in the server’s form are read as the same instants', async () => {
  const { session } = await here.sessions.startGroup((await here.groups.create('연구')).id)
  here.pass(5)
  const stopped = await here.sessions.stop(session.id, '')
  await here.db.execute(
    "UPDATE sessions SET started_at = replace(started_at, 'Z', '000Z'), stopped_at = replace(stopped_at, 'Z', '000+00:00')",
  )
  expect(await here.sessions.record(session.id)).toEqual(stopped)
})

test.each([
  "task_intervals = '[{'",
  "task_intervals = '[1]'",
  `task_intervals = '["t"]'`,
  "segments = 'none'",
  `segments = '["t"]'`,
  "group_id = 'g'",
  "started_at = 'soon'",
])('a session with %s can be discarded, and blocks no other', async damage => {
  const { sessions, db } = here
  const damaged = (id: string) => db.execute(`UPDATE sessions SET ${damage} WHERE id = ?`, [id])
  const running = (await sessions.start(vesk)).session.id
  await damaged(running)
  expect(await sessions.active()).toMatchObject({ id: running })
  await sessions.discard(running)

  const finished = (await sessions.start(vesk)).session.id
  await sessions.stop(finished, '')
  await damaged(finished)
  expect(await sessionAverage(db, vesk)).toBeNull()
  expect(await sessions.taskWork('t')).toEqual([])

  const foreign = (await sessions.start(vesk)).session.id
  await damaged(foreign)
  await db.execute("UPDATE sessions SET origin_device_id = 'pc' WHERE id = ?", [foreign])
  expect(await sessions.elsewhere()).toMatchObject([{ id: foreign }])

  await sessions.trash(finished)
  await damaged(finished)
  expect(await sessions.trashed(countedFrom(SINCE))).toHaveLength(2)
  await sessions.purge(finished)
})
