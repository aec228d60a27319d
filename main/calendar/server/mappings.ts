import type { Queryable } from '#main/database/queryable.ts'
import type { CalendarMapping } from './remote-calendar.ts'

/**
 * Every event that this device has written, including those of rows in the trash. One statement, so that the
 * result is consistent.
 */
export const mappings = (db: Queryable): Promise<CalendarMapping[]> =>
  db.getAll<CalendarMapping>(
    `SELECT 'session' AS kind, session_id AS id, calendar_event_id AS eventId,
            status <> 'synced' OR title_dirty OR log_dirty AS outdated
       FROM calendar_sync WHERE calendar_event_id IS NOT NULL
     UNION ALL
     SELECT 'item', id, calendar_event_id, calendar_dirty FROM items WHERE calendar_event_id IS NOT NULL
     UNION ALL
     SELECT 'timebox', id, calendar_event_id, calendar_touched
       FROM task_timeboxes WHERE calendar_event_id IS NOT NULL`,
  )
