import type { Queryable } from '#main/database/queryable.ts'
import { TRASH_DAYS } from '#main/database/trash-time.ts'
import { type SyncedTable, TABLES, UPDATE_ONLY, UPLOAD_COLUMNS } from './synced-columns.ts'

/**
 * Adds triggers that queue every local change to a synced table for upload, in the same transaction. Runs at
 * each open, so that the triggers always match the current columns.
 */
export async function installTriggers(db: Queryable): Promise<void> {
  const drops = TABLES.flatMap(table =>
    ['insert', 'update', 'delete'].map(event => `DROP TRIGGER IF EXISTS ps_${table}_${event}`),
  )
  const statements = [...drops, ...TABLES.flatMap(triggerStatements), ...downloadTriggers]
  const stored = await db.getAll<{ name: string; sql: string }>(
    "SELECT name, sql FROM sqlite_master WHERE type = 'trigger'",
  )
  const ours = stored.filter(({ name }) => statements.includes(`DROP TRIGGER IF EXISTS ${name}`))
  const wanted = new Set(statements.filter(sql => !sql.startsWith('DROP')).map(sql => sql.trim()))
  // Creating them takes some hundred statements, which every launch would wait for.
  if (wanted.symmetricDifference(new Set(ours.map(({ sql }) => sql))).size === 0) return
  await db.executeScript(statements.join(';\n'))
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

const jsonObject = (row: 'NEW' | 'OLD', columns: readonly string[]) =>
  `json_object(${columns.map(column => `'${column}', ${row}.${column}`).join(', ')})`

/** The columns that changed, with the values they have in `row`. */
function changedObject(row: 'NEW' | 'OLD', table: SyncedTable) {
  const pairs = UPLOAD_COLUMNS[table].map(
    column => `SELECT '${column}' AS name, ${row}.${column} AS value WHERE ${isSent(table, column)}`,
  )
  return `(SELECT json_group_object(name, value) FROM (${pairs.join(' UNION ALL ')}))`
}

/**
 * Columns that exclude or complete each other: each is also sent when one of those listed with it changes.
 * Otherwise the server would merge two devices' changes into a row that neither wrote, such as a task with
 * both a date and a horizon.
 */
const TRAVELS_WITH: Partial<Record<SyncedTable, Record<string, readonly string[]>>> = {
  task_timeboxes: { start_at: ['end_at'], end_at: ['start_at'] },
  items: {
    horizon: ['due_date', 'start_time', 'end_time', 'recur'],
    ...{ due_date: ['horizon'], start_time: ['horizon', 'end_time'], end_time: ['horizon', 'start_time'] },
    recur: ['horizon', 'deadline_date'],
    deadline_date: ['recur'],
    workspace_id: ['section_id', 'state_id'],
    ...{ section_id: ['workspace_id'], state_id: ['workspace_id'] },
  },
}

/**
 * Restoring or purging also uploads the text and the deletion time. Another device may have purged an item that is
 * restored here, and the server has to know whether an item purged here was restored or edited elsewhere. Other
 * changes of an item in the trash must not upload them: that would undo changes made elsewhere.
 */
const IN_TRASH: Partial<Record<SyncedTable, { when: string; sent: readonly string[] }>> = {
  items: {
    when: `OLD.deleted_at IS NOT NULL AND (${changed(['title', 'body', 'body_doc', 'deleted_at'])})`,
    sent: ['title', 'body', 'body_doc', 'deleted_at'],
  },
  // A purged session has no row left, so its restore uploads all of it.
  sessions: {
    when: "OLD.status = 'discarded' AND NEW.status <> 'discarded'",
    sent: UPLOAD_COLUMNS.sessions,
  },
}

function changed(columns: readonly string[]): string {
  return columns.map(column => `NEW.${column} IS NOT OLD.${column}`).join(' OR ')
}

function isSent(table: SyncedTable, column: string): string {
  const change = changed([column, ...(TRAVELS_WITH[table]?.[column] ?? [])])
  const trash = IN_TRASH[table]
  return trash?.sent.includes(column) ? `${change} OR ${trash.when}` : change
}

/**
 * Rows that are in the trash when they are downloaded, by table: their deletion time, and which rows still
 * have content.
 */
const LATE_TRASH = [
  ['items', 'NEW.deleted_at', "NEW.deleted_at IS NOT NULL AND (NEW.title <> '' OR NEW.body <> '')"],
  ['sessions', 'coalesce(NEW.discarded_at, NEW.stopped_at, NEW.started_at)', "NEW.status = 'discarded'"],
  ['images', 'NEW.deleted_at', 'NEW.deleted_at IS NOT NULL'],
  // Its pictures are in the trash from then on.
  ['workspaces', 'NEW.deleted_at', 'NEW.deleted_at IS NOT NULL'],
] as const

/** Triggers for downloaded rows; they run only while downloads are applied. */
const downloadTriggers = [
  // Two devices may complete the same occurrence under different ids. The downloaded row replaces the local
  // one: refusing it as a duplicate would stop all syncing.
  'DROP TRIGGER IF EXISTS item_completions_download',
  `CREATE TRIGGER item_completions_download BEFORE INSERT ON item_completions FOR EACH ROW
   WHEN powersync_in_sync_operation()
   BEGIN
     DELETE FROM item_completions WHERE item_id = NEW.item_id AND round = NEW.round AND id <> NEW.id;
   END`,
  ...LATE_TRASH.flatMap(([table, binned, isTrashed]) =>
    ['insert', 'update'].flatMap(event => [
      `DROP TRIGGER IF EXISTS ${table}_trash_${event}`,
      `CREATE TRIGGER ${table}_trash_${event} AFTER ${event} ON ${table} FOR EACH ROW
       WHEN ${isTrashed} AND powersync_in_sync_operation()
       BEGIN
         INSERT INTO late_trash (id, binned) VALUES (NEW.id, ${binned})
         ON CONFLICT (id) DO UPDATE SET binned = excluded.binned, noticed_at = NULL
          WHERE binned <> excluded.binned;
       END`,
    ]),
  ),
  'DROP TRIGGER IF EXISTS sessions_ledger_download',
  // The ledger row is deleted with the session, and it alone knows which event is still to be deleted. A session
  // that was never in the trash here may only be missing from a server restored from an older copy: its event
  // stays, unless the session is old enough to have been thrown away and purged while this device was off.
  'DROP TRIGGER IF EXISTS sessions_ledger_removal',
  `CREATE TRIGGER sessions_ledger_removal BEFORE DELETE ON sessions FOR EACH ROW
   WHEN powersync_in_sync_operation() AND (
     OLD.status = 'discarded'
     OR julianday(coalesce(OLD.stopped_at, OLD.started_at)) < julianday('now') - ${TRASH_DAYS}
   )
   BEGIN
     INSERT INTO stray_events (session_id, calendar_event_id)
     SELECT session_id, calendar_event_id FROM calendar_sync
      WHERE session_id = OLD.id AND (calendar_event_id IS NOT NULL OR attempts > 0)
     ON CONFLICT (session_id) DO UPDATE SET calendar_event_id = excluded.calendar_event_id;
   END`,
]
