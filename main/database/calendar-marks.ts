import type { Queryable } from './queryable.ts'

/**
 * Adds the indexes with which the calendar's sweeps, run after every edit, read only rows whose event may be
 * outdated. Triggers mark the timeboxes among them, so that downloaded changes are marked too.
 */
export function indexCalendarMarks(db: Queryable): Promise<void> {
  return db.transaction(() =>
    db.executeScript(`
      CREATE INDEX IF NOT EXISTS items_dirty ON items (updated_at) WHERE calendar_dirty = 1;
      CREATE INDEX IF NOT EXISTS calendar_sync_text_dirty ON calendar_sync (session_id)
       WHERE title_dirty = 1 OR log_dirty = 1;
      CREATE INDEX IF NOT EXISTS calendar_sync_delete_owed ON calendar_sync (session_id) WHERE delete_owed = 1;
      CREATE INDEX IF NOT EXISTS task_timeboxes_touched ON task_timeboxes (start_at, id) WHERE calendar_touched = 1;

      CREATE TRIGGER IF NOT EXISTS task_timeboxes_touch AFTER UPDATE ON task_timeboxes FOR EACH ROW
      WHEN ${changed('item_id', 'start_at', 'end_at', 'deleted_at')}
      BEGIN
        UPDATE task_timeboxes SET calendar_touched = 1 WHERE id = NEW.id AND calendar_touched = 0;
      END;

      CREATE TRIGGER IF NOT EXISTS items_touch_timeboxes AFTER UPDATE ON items FOR EACH ROW
      WHEN ${changed('kind', 'title', 'workspace_id', 'recur', 'deleted_at')}
      BEGIN
        UPDATE task_timeboxes SET calendar_touched = 1 WHERE item_id = NEW.id AND calendar_touched = 0;
      END;`),
  )
}

const changed = (...columns: string[]) => columns.map(name => `NEW.${name} IS NOT OLD.${name}`).join(' OR ')
