import Database from 'better-sqlite3'
import { defaultStateId } from './default-state-id.ts'
import { SqliteDriverQueryable } from './driver-queryable.ts'
import { SqliteKvRepo } from './kv.ts'
import { migrate } from './migrate.ts'
import type { Queryable } from './queryable.ts'
import { schemaSql } from './schema.ts'

/** Opens a device-only database, made when missing, in the current shape. */
export async function openDatabase(file: string): Promise<Queryable> {
  const db = new SqliteDriverQueryable(new Database(file))
  try {
    await db.executeScript(schemaSql)
    await migrate(db)
    await migrateLocalTaskStates(db)
    return db
  } catch (error) {
    await db.close()
    throw error
  }
}

const DONE_MARKER = 'migration:task-states-v1'

/** Turns the fixed progress of older tasks into task states of their vesk, once. */
export function migrateLocalTaskStates(db: Queryable): Promise<void> {
  return db.transaction(async () => {
    const kv = new SqliteKvRepo(db)
    if (await kv.get(DONE_MARKER)) return

    const vesks = await db.getAll<{ id: string; created_at: string }>(
      'SELECT id, created_at FROM workspaces WHERE deleted_at IS NULL',
    )
    for (const vesk of vesks) await giveDefaultStates(db, vesk)
    await db.execute(
      `UPDATE items SET state_id = NULL
        WHERE kind <> 'task' OR workspace_id IS NULL
           OR workspace_id NOT IN (SELECT id FROM workspaces WHERE deleted_at IS NULL)`,
    )
    await kv.set(DONE_MARKER, '1')
  })
}

async function giveDefaultStates(db: Queryable, vesk: { id: string; created_at: string }) {
  const waits = await db.getOptional(
    "SELECT 1 FROM items WHERE workspace_id = ? AND kind = 'task' AND progress = 'waiting'",
    [vesk.id],
  )
  const hasStates = await db.getOptional('SELECT 1 FROM task_states WHERE workspace_id = ?', [vesk.id])
  const defaults = [
    { key: 'in_progress', name: '진행 중' },
    { key: 'waiting', name: '대기' },
  ] as const

  for (const [order, { key, name }] of defaults.entries()) {
    const id = defaultStateId(vesk.id, key)
    if (!hasStates && (key === 'in_progress' || waits)) {
      await db.execute(
        `INSERT OR IGNORE INTO task_states (id, workspace_id, name, sort_order, created_at, updated_at)
         VALUES (?, ?, ?, ?, ?, ?)`,
        [id, vesk.id, name, order, vesk.created_at, vesk.created_at],
      )
    }
    await db.execute(
      `UPDATE items
          SET state_id = (SELECT id FROM task_states WHERE id = ? AND deleted_at IS NULL)
        WHERE workspace_id = ? AND kind = 'task' AND progress = ?`,
      [id, vesk.id, key],
    )
  }
}
