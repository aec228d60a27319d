// The queries of the resume panel. Each reads an index from the newest row and stops at its limit, so that a
// vesk with years of records takes no longer than a new one.
import type { Queryable } from '#main/database/queryable.ts'
import { readSegments } from '#main/sessions/session-reader.ts'
import { canonicalInstant } from '#shared/records/reading.ts'
import type { Segment } from '#shared/records/session.ts'

export interface RecentSession {
  id: string
  name: string
  startedAt: string
  stoppedAt: string
  log: string | null
  groupId: string | null
  segments: string | null
  originDeviceId: string
}

export interface RecentMaterial {
  id: string
  app: string
  title: string | null
  url: string | null
  endedAt: number
  excerpt: RecentExcerpt | null
}

interface RecentExcerpt {
  id: string
  observedAt: number
  fingerprint: string
  status: string
  body: string
  selection: string
  truncated: number
}

export interface RecentItem {
  id: string
  kind: 'task' | 'note'
  title: string
  body: string | null
  updatedAt: string
  done: number
  recur: string | null
  stateId: string | null
}

const COMPLETED = `
  SELECT id, workspace_name AS name, started_at AS startedAt, stopped_at AS stoppedAt, log,
         group_id AS groupId, segments, origin_device_id AS originDeviceId
    FROM sessions
   WHERE status = 'completed' AND stopped_at IS NOT NULL`

/** The vesk's own completed sessions and the group sessions with time in it, latest stop first. */
export async function recentSessions(
  db: Queryable,
  workspaceId: string,
  limit: number,
): Promise<RecentSession[]> {
  // If there are enough own sessions, older group sessions can't be among the latest. `instr` avoids parsing
  // the others.
  const rows = await db.getAll<RecentSession>(
    `WITH asked (vesk) AS (VALUES (?)),
     own AS (
       ${COMPLETED} AND workspace_id = (SELECT vesk FROM asked)
       ORDER BY stopped_at DESC, id DESC LIMIT ${limit}
     ),
     grouped AS (
       ${COMPLETED} AND group_id IS NOT NULL
          AND stopped_at >= (SELECT iif(count(*) = ${limit}, min(stoppedAt), '') FROM own)
          AND CASE WHEN instr(segments, (SELECT vesk FROM asked)) AND json_valid(segments) THEN EXISTS (
                SELECT 1 FROM json_tree(segments) WHERE key = 'workspaceId' AND atom = (SELECT vesk FROM asked)
              ) END
       ORDER BY stopped_at DESC, id DESC LIMIT ${limit}
     )
     SELECT * FROM own UNION SELECT * FROM grouped ORDER BY stoppedAt DESC, id DESC LIMIT ${limit}`,
    [workspaceId],
  )
  return rows.map(row => ({
    ...row,
    startedAt: canonicalInstant(row.startedAt),
    stoppedAt: canonicalInstant(row.stoppedAt),
  }))
}

/**
 * The segments of a group session that belong to the vesk; null for a session of the vesk itself. None if the
 * times can't be read or don't fit the session, so that the other sessions can still be shown.
 */
export function segmentsIn(session: RecentSession, workspaceId: string): Segment[] | null {
  if (session.groupId === null) return null
  try {
    const segments = readSegments(session.segments ?? '[]')
    const fits =
      sameInstant(segments[0]!.startedAt, session.startedAt) &&
      sameInstant(segments.at(-1)!.stoppedAt, session.stoppedAt)
    return fits ? segments.filter(segment => segment.workspaceId === workspaceId) : []
  } catch {
    return []
  }
}

/** The server returns a row's instants with six decimals, and those inside its lists unchanged. */
const sameInstant = (a: string | null, b: string) => a !== null && Date.parse(a) === Date.parse(b)

/** The pages and windows that were seen during the session, each once, latest first. */
export async function recentMaterials(
  db: Queryable,
  session: RecentSession,
  segments: Segment[] | null,
  limit: number,
): Promise<RecentMaterial[]> {
  const spans = (segments ?? [session]).map(({ startedAt, stoppedAt }) => ({
    segment: segments && startedAt,
    from: Math.max(Date.parse(startedAt), Date.parse(session.startedAt)),
    to: Math.min(Date.parse(stoppedAt ?? session.stoppedAt), Date.parse(session.stoppedAt)),
  }))
  const materials = await db.getAll<Omit<RecentMaterial, 'excerpt'>>(
    `WITH seen AS (
       SELECT id, coalesce(nullif(app_name, ''), app_id, '') AS app, title, url, ended_at AS endedAt,
              row_number() OVER (
                PARTITION BY coalesce(app_id, app_name), coalesce(nullif(url, ''), title)
                ORDER BY ended_at DESC, id DESC
              ) AS place
         FROM local_activity
        WHERE session_id = ? AND device_id = ? AND idle = 0 AND reason IS NULL AND source <> 'gap'
          AND (title <> '' OR url <> '')
          AND EXISTS (
            SELECT 1 FROM json_each(?)
             WHERE segment_start IS (value ->> 'segment')
               AND started_at >= (value ->> 'from') AND ended_at <= (value ->> 'to')
          )
     )
     SELECT id, app, title, url, endedAt FROM seen WHERE place = 1 ORDER BY endedAt DESC, id DESC LIMIT ?`,
    [session.id, session.originDeviceId, JSON.stringify(spans), limit],
  )
  const withExcerpts: RecentMaterial[] = []
  for (const material of materials)
    withExcerpts.push({ ...material, excerpt: await newestExcerpt(db, material.id) })
  return withExcerpts
}

export function recentItems(db: Queryable, workspaceId: string, limit: number): Promise<RecentItem[]> {
  return db.getAll<RecentItem>(
    `SELECT id, kind, title, body, updated_at AS updatedAt, done, recur, state_id AS stateId
       FROM items
      WHERE workspace_id = ? AND deleted_at IS NULL
      ORDER BY updated_at DESC, id DESC LIMIT ?`,
    [workspaceId, limit],
  )
}

function newestExcerpt(db: Queryable, activityId: string): Promise<RecentExcerpt | null> {
  return db.getOptional<RecentExcerpt>(
    `SELECT id, observed_at AS observedAt, fingerprint, status, body, selection, truncated
       FROM local_activity_content
      WHERE activity_id = ?
      ORDER BY observed_at DESC, id DESC LIMIT 1`,
    [activityId],
  )
}
