import { SqliteItemRepo } from '#main/items/item-repository.ts'
import { ItemService } from '#main/items/item-service.ts'
import { openTestAccount } from '#main/sync/testing.ts'
import { type BenchRow, median } from './row.ts'

/**
 * The tasks page's first read of 10,000 items, compared with a plain SELECT of the same rows on the same connection.
 */
export async function benchItemsList(): Promise<BenchRow[]> {
  const { db, end } = await openTestAccount()
  try {
    await db.execute(
      `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 10000)
       INSERT INTO items (id, kind, title, body, body_doc, recur, tag_ids, created_at, updated_at)
       SELECT 'item-' || i, iif(i % 5, 'task', 'note'), 'Item ' || i, printf('%.300c', 'x'),
              iif(i % 2, NULL, printf('%.500c', 'x')), iif(i % 10, NULL, '매주 월수금'),
              iif(i % 3, '[]', '["3f2c1a9e-0b7d-4c55-9a11-6e2f0c8d4b21"]'),
              strftime('%Y-%m-%dT%H:%M:%fZ', '2026-01-01', (i * 7919 % 10000) || ' minutes'),
              '2026-01-01T00:00:00.000Z'
         FROM n`,
    )
    const items = new ItemService({
      items: new SqliteItemRepo(db),
      workspaces: { get: async () => null, list: async () => [] },
      clock: { now: () => new Date() },
      transaction: work => db.transaction(work),
    })
    // Alternating, so that both run under the same conditions.
    const [listed, bare]: [number[], number[]] = [[], []]
    for (let round = 0; round < 21; round++) {
      listed.push(await timed(() => items.listChanges({ of: 'current' }, null)))
      bare.push(await timed(() => db.getAll('SELECT * FROM items WHERE deleted_at IS NULL')))
    }
    return [{ name: 'listing 10,000 items', measured: median(listed), floor: median(bare), budget: 3 }]
  } finally {
    await end()
  }
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const started = performance.now()
  await work()
  return performance.now() - started
}
