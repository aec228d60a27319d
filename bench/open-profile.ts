import { join } from 'node:path'
import { openSyncDatabase } from '#main/sync/open-sync-database.ts'
import { openTestAccount, syncFiles } from '#main/sync/testing.ts'
import { tempFolder } from '#tests/support/temp-folder.ts'
import { type BenchRow, median } from './row.ts'

/** Opening an account of 20,000 items as each launch does, compared with the sync client alone opening the file. */
export async function benchOpenProfile(): Promise<BenchRow[]> {
  using folder = tempFolder()
  const file = join(folder.path, 'orvanel.sqlite')
  await fill(file)
  return [
    {
      name: 'opening a profile of 20,000 items',
      measured: await timeOpening(async () => (await openTestAccount(file)).end),
      floor: await timeOpening(async () => {
        const sync = await openSyncDatabase({ file, ...syncFiles })
        return () => sync.close()
      }),
    },
  ]
}

async function fill(file: string) {
  const { db, end } = await openTestAccount(file)
  await db.execute(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 20000)
     INSERT INTO items (id, kind, title, body, created_at, updated_at)
     SELECT 'item-' || i, 'task', 'Task ' || i, printf('%.500c', 'x'), '2026-01-01', '2026-01-01' FROM n`,
  )
  await end()
}

/** The time that `open` takes; it answers a function that closes the database, which isn't measured. */
async function timeOpening(open: () => Promise<() => Promise<void>>): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < 7; round++) {
    const started = performance.now()
    const close = await open()
    times.push(performance.now() - started)
    await close()
  }
  return median(times)
}
