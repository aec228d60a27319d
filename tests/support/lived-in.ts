import { mkdirSync } from 'node:fs'
import { profilePaths } from '#main/account/profile-paths.ts'
import { CARDS_SNAPSHOT_KEY } from '#main/board/vesk-card-service.ts'
import { ensureDeviceId } from '#main/database/device-id.ts'
import { SqliteKvRepo } from '#main/database/kv.ts'
import type { Queryable } from '#main/database/queryable.ts'
import { TRASH_STARTED_KEY } from '#main/database/trash-start.ts'
import { openTestAccount } from '#main/sync/testing.ts'
import { STATES_SNAPSHOT_KEY } from '#main/task-states/task-state-repository.ts'
import { encodeBody } from '#shared/body/envelope.ts'
import { markdownToDoc } from '#shared/body/markdown-reader.ts'
import { authOrigin, rememberAccount } from './signed-in.ts'

/**
 * The amounts of data after three years of use. Every fifth open item is a note, and every fifth finished
 * task has a timebox.
 */
const THREE_YEARS = { vesks: 30, open: 3000, finished: 15_000, sessions: 5000 }

export type Amounts = Partial<typeof THREE_YEARS>

/**
 * Fills the data folder `userData` with three years of use: `startApp({ userData })` opens it. The vesks are
 * "베스크 0", "베스크 1" …, and each has the same share of "작업 n", "노트 n", "끝낸 작업 n" and sessions.
 */
export async function livedInProfile(userData: string, amounts: Amounts = {}): Promise<void> {
  const userId = rememberAccount(userData)
  const { directory, database } = profilePaths(userData, { kind: 'account', authOrigin, userId })
  mkdirSync(directory, { recursive: true })
  const { db, end } = await openTestAccount(database)
  try {
    await fillLivedIn(db, amounts)
    // All of it counts as uploaded.
    await db.execute('DELETE FROM ps_crud')
  } finally {
    await end()
  }
}

/** Adds the same rows to any open database, for a test or bench of the main process alone. */
export function fillLivedIn(db: Queryable, amounts: Amounts = {}): Promise<void> {
  const { vesks, open, finished, sessions } = { ...THREE_YEARS, ...amounts }
  const [task, note] = [bodyOf(4), bodyOf(24)]
  const vesk = uuid('a', `i % ${vesks}`)
  const isNote = `i / ${vesks} % 5 = 4`
  /** The instant of row `i` of `count` rows, spread evenly over the three years before yesterday. */
  const past = (count: number, later = '0 minutes') =>
    instant(`((i - ${count}) * 1095.0 / ${count} - 2) || ' days', '${later}'`)

  return db.transaction(async () => {
    await db.execute(
      `${numbers(vesks)} INSERT INTO workspaces (id, name, sort_order, created_at, updated_at)
       SELECT ${vesk}, '베스크 ' || i, i, ${instant("'-3 years'")}, ${instant("'-3 years'")} FROM n`,
    )
    await db.execute(
      `${numbers(finished)}
       INSERT INTO items (id, kind, title, body, body_doc, workspace_id, done, completed_at, due_date,
                          created_at, updated_at)
       SELECT ${uuid('b', 'i')}, 'task', '끝낸 작업 ' || i, ?, ?, ${vesk}, 1, ${past(finished, '3 hours')},
              iif(i / ${vesks} % 3, date(${past(finished)}), NULL), ${past(finished)}, ${past(finished, '3 hours')}
         FROM n`,
      [task.body, task.bodyDoc],
    )
    await db.execute(
      `INSERT INTO item_completions (id, item_id, completed_at, round)
       SELECT ${uuid('c', 'rowid')}, id, completed_at, date(completed_at) FROM items WHERE done = 1`,
    )
    await db.execute(
      `INSERT INTO task_timeboxes (id, item_id, start_at, end_at, created_at, updated_at)
       SELECT ${uuid('d', 'rowid')}, id, created_at, completed_at, created_at, created_at
         FROM items WHERE done = 1 AND rowid % 5 = 0`,
    )
    await db.execute(
      `${numbers(open)}
       INSERT INTO items (id, kind, title, body, body_doc, workspace_id, due_date, created_at, updated_at)
       SELECT ${uuid('e', 'i')}, iif(${isNote}, 'note', 'task'), iif(${isNote}, '노트 ', '작업 ') || i,
              iif(${isNote}, ?, ?), iif(${isNote}, ?, ?), ${vesk},
              iif(${isNote} OR i / ${vesks} % 3, NULL, date('now', (i % 97 - 7) || ' days')),
              ${past(open)}, ${past(open)}
         FROM n`,
      [note.body, task.body, note.bodyDoc, task.bodyDoc],
    )
    await db.execute(
      `${numbers(sessions)}
       INSERT INTO sessions (id, workspace_id, workspace_name, started_at, stopped_at, log, status, origin_device_id)
       SELECT ${uuid('f', 'i')}, ${vesk}, '베스크 ' || (i % ${vesks}), ${past(sessions)},
              ${past(sessions, '50 minutes')}, '초안을 고치고 회의 내용을 정리했다', 'completed', ?
         FROM n`,
      [await ensureDeviceId(db)],
    )
    await db.execute(
      `INSERT INTO calendar_sync (session_id, status, calendar_event_id, attempts, synced_at)
       SELECT id, 'synced', replace(id, '-', ''), 1, stopped_at FROM sessions`,
    )
    const kv = new SqliteKvRepo(db)
    for (const key of [CARDS_SNAPSHOT_KEY, STATES_SNAPSHOT_KEY]) await kv.set(key, '1')
    await kv.set(TRASH_STARTED_KEY, new Date(0).toISOString())
  })
}

function bodyOf(lines: number) {
  const line = (_: unknown, at: number) =>
    `${at + 1}번째 줄: 지난 회의에서 정한 내용을 **다시 확인**하고 정리한다.`
  return encodeBody(markdownToDoc(Array.from({ length: lines }, line).join('\n')))
}

/** A table `n` whose column `i` counts from 0 to below `count`. */
const numbers = (count: number) =>
  `WITH RECURSIVE n(i) AS (SELECT 0 WHERE ${count} > 0 UNION ALL SELECT i + 1 FROM n WHERE i + 1 < ${count})`

const uuid = (digit: string, number: string) => `printf('${digit}0000000-0000-4000-8000-%012d', ${number})`

const instant = (modifiers: string) => `strftime('%Y-%m-%dT%H:%M:%fZ', 'now', ${modifiers})`
