import type { Queryable } from '#main/database/queryable.ts'
import {
  type ProjectedItem,
  type ProjectedTask,
  type ProjectedTimebox,
  signatureOf,
  type TimeboxProjectionSpec,
  timeboxSpec,
} from './projection-spec.ts'

export interface MarkedItem extends ProjectedItem {
  calendarEventId: string | null
}

/** A timebox that changed, or whose task did, since it was last compared with its signature. */
export interface TouchedTimebox {
  id: string
  spec: TimeboxProjectionSpec | null
  /** Whether the spec differs from the one last written to the calendar. */
  changed: boolean
  calendarEventId: string | null
}

/**
 * The stored state of the events of tasks and timeboxes. It reads only marked rows, through their indexes,
 * and writes only device-only columns, so that nothing is uploaded.
 */
export class ProjectionRepo {
  private readonly db: Queryable

  constructor(db: Queryable) {
    this.db = db
  }

  /** Newest edit first, including deleted items, whose events have to be deleted. */
  listMarkedItems(): Promise<MarkedItem[]> {
    return this.db.getAll(`${MARKED_ITEMS} ORDER BY updated_at DESC, rowid DESC`)
  }

  getMarkedItem(id: string): Promise<MarkedItem | null> {
    return this.db.getOptional(`${MARKED_ITEMS} AND id = ?`, [id])
  }

  async countMarkedItems(): Promise<number> {
    const row = await this.db.getOptional<{ n: number }>(
      'SELECT count(*) AS n FROM items WHERE calendar_dirty = 1',
    )
    return row?.n ?? 0
  }

  setItemEvent(id: string, eventId: string | null, marked: boolean): Promise<void> {
    return this.db.execute('UPDATE items SET calendar_event_id = ?, calendar_dirty = ? WHERE id = ?', [
      eventId,
      marked ? 1 : 0,
      id,
    ])
  }

  async listTouchedTimeboxes(): Promise<TouchedTimebox[]> {
    const rows = await this.db.getAll<TimeboxRow>(
      `${TOUCHED_TIMEBOXES} ORDER BY block.start_at DESC, block.id`,
    )
    return rows.map(toTouchedTimebox)
  }

  async getTouchedTimebox(id: string): Promise<TouchedTimebox | null> {
    const row = await this.db.getOptional<TimeboxRow>(`${TOUCHED_TIMEBOXES} AND block.id = ?`, [id])
    return row && toTouchedTimebox(row)
  }

  setTimeboxEvent(id: string, eventId: string | null, signature: string | null, touched: boolean) {
    return this.db.execute(
      'UPDATE task_timeboxes SET calendar_event_id = ?, calendar_signature = ?, calendar_touched = ? WHERE id = ?',
      [eventId, signature, touched ? 1 : 0, id],
    )
  }
}

const MARKED_ITEMS = `
  SELECT id, kind, title, workspace_id AS workspaceId, recur, deleted_at AS deletedAt, due_date AS dueDate,
         start_time AS startTime, end_time AS endTime, calendar_event_id AS calendarEventId
    FROM items
   WHERE calendar_dirty = 1`

/** The event of a finished task keeps the id of a deleted vesk, which means none. */
const TOUCHED_TIMEBOXES = `
  SELECT block.id, block.start_at AS "start", block.end_at AS "end", block.deleted_at AS deletedAt,
         block.calendar_event_id AS calendarEventId,
         CASE WHEN task.done = 1 AND
                   (SELECT deleted_at FROM workspaces
                     WHERE id = json_extract(block.calendar_signature, '$.workspaceId')) IS NOT NULL
              THEN json_set(block.calendar_signature, '$.workspaceId', NULL)
              ELSE block.calendar_signature END AS signature,
         task.id AS taskId, task.kind, task.title, task.workspace_id AS workspaceId, task.recur,
         task.deleted_at AS taskDeletedAt
    FROM task_timeboxes AS block CROSS JOIN items AS task ON task.id = block.item_id
   WHERE block.calendar_touched = 1`

interface TimeboxRow extends ProjectedTimebox, Omit<ProjectedTask, 'id' | 'deletedAt'> {
  calendarEventId: string | null
  signature: string | null
  taskId: string
  taskDeletedAt: string | null
}

function toTouchedTimebox(row: TimeboxRow): TouchedTimebox {
  const spec = timeboxSpec(row, { ...row, id: row.taskId, deletedAt: row.taskDeletedAt })
  return {
    id: row.id,
    spec,
    changed: signatureOf(spec) !== row.signature,
    calendarEventId: row.calendarEventId,
  }
}
