import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { profilePaths } from '#main/account/profile-paths.ts'
import { openTestAccount } from '#main/sync/testing.ts'
import { authOrigin, rememberAccount } from '#tests/support/signed-in.ts'

/** Fills the data folder `userData` with tasks, dated from a week ago on, every third without a date. */
export async function filledProfile(
  userData: string,
  tasks: number,
  { vesks = 0, tags = 0 } = {},
): Promise<void> {
  const userId = rememberAccount(userData)
  const { directory, database } = profilePaths(userData, { kind: 'account', authOrigin, userId })
  mkdirSync(directory, { recursive: true })
  const { db, end } = await openTestAccount(database)
  await db.execute(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)
     INSERT INTO items (id, kind, title, body, due_date, created_at, updated_at)
     SELECT 'item-' || i, 'task', 'Task ' || i, printf('%.300c', 'x'),
            iif(i % 3, date('now', (i % 90 - 7) || ' days'), NULL), '2026-01-01', '2026-01-01'
       FROM n`,
    [tasks],
  )
  const made = "'2026-01-01', '2026-01-01'"
  for (let n = 0; n < vesks; n++) {
    const id = randomUUID()
    await db.execute(`INSERT INTO workspaces (id, name, created_at, updated_at) VALUES (?, ?, ${made})`, [
      id,
      `Vesk ${n}`,
    ])
    await db.execute('UPDATE items SET workspace_id = ? WHERE rowid % ? = ?', [id, vesks, n])
  }
  for (let n = 0; n < tags; n++) {
    const id = randomUUID()
    await db.execute(`INSERT INTO tags (id, name, created_at, updated_at) VALUES (?, ?, ${made})`, [
      id,
      `Tag ${n}`,
    ])
    await db.execute('UPDATE items SET tag_ids = json_array(?) WHERE rowid % ? = ?', [id, tags, n])
  }
  await end()
}
