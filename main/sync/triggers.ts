import type { Queryable } from '#main/database/queryable.ts'
import { type SyncedTable, TABLES, UPDATE_ONLY, UPLOAD_COLUMNS } from './synced-columns.ts'

/**
 * Makes every local change to a synced table queue itself for upload, within its own transaction. Runs at each
 * open, so that the triggers always follow the current columns.
 */
export async function installTriggers(db: Queryable): Promise<void> {
  const drops = TABLES.flatMap(table =>
    ['insert', 'update', 'delete'].map(event => `DROP TRIGGER IF EXISTS ps_${table}_${event}`),
  )
  await db.executeScript([...drops, ...TABLES.flatMap(triggerStatements), ...downloadTriggers].join(';\n'))
}

export function triggerStatements(table: SyncedTable): string[] {
  if (UPDATE_ONLY.has(table)) return [updateTrigger(table)]
  return [insertTrigger(table), updateTrigger(table), deleteTrigger(table)]
}

const insertTrigger = (table: SyncedTable) => `
  CREATE TRIGGER ps_${table}_insert AFTER INSERT ON ${table} FOR EACH ROW
  WHEN NOT powersync_in_sync_operation()
  BEGIN
    INSERT INTO powersync_crud (op, id, type, data)
    VALUES ('PUT', NEW.id, '${table}', ${jsonObject('NEW', UPLOAD_COLUMNS[table])});
  END`

const updateTrigger = (table: SyncedTable) => `
  CREATE TRIGGER ps_${table}_update AFTER UPDATE ON ${table} FOR EACH ROW
  WHEN NOT powersync_in_sync_operation() AND (${changed(['id', ...UPLOAD_COLUMNS[table]])})
  BEGIN
    SELECT CASE WHEN OLD.id IS NOT NEW.id THEN RAISE (ABORT, 'Cannot update id') END;
    INSERT INTO powersync_crud (op, id, type, data, old_values)
    VALUES ('PATCH', NEW.id, '${table}', ${changedObject('NEW', table)}, ${changedObject('OLD', table)});
  END`

const deleteTrigger = (table: SyncedTable) => `
  CREATE TRIGGER ps_${table}_delete AFTER DELETE ON ${table} FOR EACH ROW
  WHEN NOT powersync_in_sync_operation()
  BEGIN
    INSERT INTO powersync_crud (op, id, type, old_values)
    VALUES ('DELETE', OLD.id, '${table}', ${jsonObject('OLD', UPLOAD_COLUMNS[table])});
  END`

const changed = (columns: readonly string[]) =>
  columns.map(column => `NEW.${column} IS NOT OLD.${column}`).join(' OR ')

const jsonObject = (row: 'NEW' | 'OLD', columns: readonly string[]) =>
  `json_object(${columns.map(column => `'${column}', ${row}.${column}`).join(', ')})`

/** The columns that changed, with the values they have in `row`. */
function changedObject(row: 'NEW' | 'OLD', table: SyncedTable) {
  const pairs = UPLOAD_COLUMNS[table].map(
    column =>
      `SELECT '${column}' AS name, ${row}.${column} AS value WHERE ${changed(columnsThatTravelWith(table, column))}`,
  )
  return `(SELECT json_group_object(name, value) FROM (${pairs.join(' UNION ALL ')}))`
}

/**
 * Both ends of a timebox travel when either moves: else one device's new start and another's new end could meet
 * on the server as an end before its start.
 */
const columnsThatTravelWith = (table: SyncedTable, column: string): readonly string[] =>
  table === 'task_timeboxes' && (column === 'start_at' || column === 'end_at')
    ? ['start_at', 'end_at']
    : [column]

/** What has to happen here when a row arrives; these run only while downloads are applied. */
const downloadTriggers = [
  // Two devices may check off the same round under different ids. The row on its way here is the one that
  // counts: refused as a second one, it would hold up all syncing.
  'DROP TRIGGER IF EXISTS item_completions_download',
  `CREATE TRIGGER item_completions_download BEFORE INSERT ON item_completions FOR EACH ROW
   WHEN powersync_in_sync_operation()
   BEGIN
     DELETE FROM item_completions WHERE item_id = NEW.item_id AND round = NEW.round AND id <> NEW.id;
   END`,
  // A session binned, renamed or given another log elsewhere still has its calendar event from this device:
  // the ledger notes what the services note for a change made here.
  'DROP TRIGGER IF EXISTS sessions_ledger_download',
  `CREATE TRIGGER sessions_ledger_download AFTER UPDATE ON sessions FOR EACH ROW
   WHEN powersync_in_sync_operation()
   BEGIN
     DELETE FROM calendar_sync
      WHERE session_id = NEW.id AND NEW.status = 'discarded' AND OLD.status <> 'discarded'
        AND calendar_event_id IS NULL AND attempts = 0;
     UPDATE calendar_sync SET status = 'synced', title_dirty = 0, log_dirty = 0, delete_owed = 1
      WHERE session_id = NEW.id AND NEW.status = 'discarded' AND OLD.status <> 'discarded';
     UPDATE calendar_sync SET log_dirty = 1
      WHERE session_id = NEW.id AND coalesce(NEW.log, '') <> coalesce(OLD.log, '')
        AND calendar_event_id IS NOT NULL AND delete_owed = 0;
     UPDATE calendar_sync SET title_dirty = 1
      WHERE session_id = NEW.id AND NEW.workspace_name <> OLD.workspace_name
        AND calendar_event_id IS NOT NULL AND status = 'synced' AND delete_owed = 0;
   END`,
]
