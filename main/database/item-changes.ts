import type { Queryable } from './queryable.ts'

/**
 * Starts the log of changed items, which lets a window read only what changed since its last read. Triggers
 * write it, so that it includes downloads and cascades. It never leaves the device, and is emptied at each
 * open, since no window outlives the process.
 */
export function startItemChangeLog(db: Queryable): Promise<void> {
  return db.transaction(() =>
    db.executeScript(`
      CREATE TABLE IF NOT EXISTS item_changes (revision INTEGER PRIMARY KEY, item_id TEXT NOT NULL);
      DELETE FROM item_changes;
      ${triggers('items', 'id')}
      ${triggers('task_timeboxes', 'item_id')}
      ${DELETED_PLACES}`),
  )
}

/** Deleting a vesk or section on another device moves its items to other lists, though their rows don't change. */
const DELETED_PLACES = `
  CREATE TRIGGER IF NOT EXISTS workspaces_log_items AFTER UPDATE ON workspaces FOR EACH ROW
  WHEN NEW.deleted_at IS NOT OLD.deleted_at
  BEGIN
    INSERT INTO item_changes (item_id) SELECT id FROM items WHERE workspace_id = NEW.id;
  END;
  CREATE TRIGGER IF NOT EXISTS task_sections_log_items AFTER UPDATE ON task_sections FOR EACH ROW
  WHEN NEW.deleted_at IS NOT OLD.deleted_at
  BEGIN
    INSERT INTO item_changes (item_id)
    SELECT id FROM items WHERE workspace_id = NEW.workspace_id AND section_id = NEW.id;
  END;`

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
