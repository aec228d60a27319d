import type { Queryable } from './queryable.ts'

/**
 * Starts the log of changed items, which lets a window read only what changed since its last read. Triggers write it,
 * so that downloads and cascades are in it too. It never leaves the device, and since no window outlives the process,
 * it is emptied at each open.
 */
export function startItemChangeLog(db: Queryable): Promise<void> {
  return db.transaction(() =>
    db.executeScript(`
      CREATE TABLE IF NOT EXISTS item_changes (revision INTEGER PRIMARY KEY, item_id TEXT NOT NULL);
      DELETE FROM item_changes;
      ${triggers('items', 'id')}
      ${triggers('task_timeboxes', 'item_id')}`),
  )
}

const EVENTS = [
  ['insert', 'NEW'],
  ['update', 'NEW'],
  ['delete', 'OLD'],
]

const triggers = (table: string, itemId: string) =>
  EVENTS.map(
    ([event, row]) => `
      CREATE TRIGGER IF NOT EXISTS ${table}_log_${event} AFTER ${event} ON ${table} FOR EACH ROW
      BEGIN
        INSERT INTO item_changes (item_id) VALUES (${row}.${itemId});
      END;`,
  ).join('')
