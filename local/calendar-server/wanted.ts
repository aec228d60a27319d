import { type LedgerEventInput, toEventInput } from '#main/calendar/ledger/calendar-client.ts'
import {
  itemSpec,
  type ProjectedItem,
  type ProjectedTimebox,
  type ProjectionSpec,
  timeboxSpec,
} from '#main/calendar/plan/projection-spec.ts'
import type { Session } from '#shared/records/session.ts'
import type { Store } from '../cloud/store.ts'
import type { Kind } from './schema.ts'

/** What an event should show; null when there should be none. */
export type Wanted = LedgerEventInput | ProjectionSpec | null

/**
 * The event that an uploaded row should have, by the same rules as on a device. Undefined if the row hasn't
 * been uploaded, or is a session that hasn't ended here: its device may have written the event already.
 */
export function wantedEvent(store: Store, userId: string, kind: Kind, id: string): Wanted | undefined {
  if (kind === 'session') {
    const session = store.get<Session>(
      `SELECT id, status, workspace_name AS workspaceName, log, started_at AS startedAt, stopped_at AS stoppedAt
         FROM sessions WHERE user_id = ? AND id = ? AND status <> 'active'`,
      userId,
      id,
    )
    return session && (session.status === 'completed' && session.stoppedAt ? toEventInput(session) : null)
  }
  if (kind === 'item') {
    const item = itemOf(store, userId, id)
    return item && itemSpec(item)
  }
  const timebox = store.get<ProjectedTimebox & { itemId: string }>(
    `SELECT id, item_id AS itemId, start_at AS "start", end_at AS "end", deleted_at AS deletedAt
       FROM task_timeboxes WHERE user_id = ? AND id = ?`,
    userId,
    id,
  )
  return timebox && timeboxSpec(timebox, itemOf(store, userId, timebox.itemId))
}

const itemOf = (store: Store, userId: string, id: string) =>
  store.get<ProjectedItem>(
    `SELECT id, kind, title, workspace_id AS workspaceId, recur, deleted_at AS deletedAt, due_date AS dueDate,
            start_time AS startTime, end_time AS endTime
       FROM items WHERE user_id = ? AND id = ?`,
    userId,
    id,
  )

export const isRunning = (store: Store, userId: string, sessionId: string): boolean =>
  store.get('SELECT status FROM sessions WHERE user_id = ? AND id = ?', userId, sessionId)?.status ===
  'active'
