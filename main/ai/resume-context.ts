import { createHash } from 'node:crypto'
import { activityUrl } from '#main/activity/activity-input.ts'
import { ActivityStore } from '#main/activity/activity-store.ts'
import type { Queryable } from '#main/database/queryable.ts'
import type { SqliteTaskStateRepo } from '#main/task-states/task-state-repository.ts'
import { clip } from '#shared/ai/clip.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { ResumeContext, ResumeItem, ResumeMaterial, ResumeSession } from '#shared/records/ai.ts'
import { canonicalInstant, isTextUpTo } from '#shared/records/reading.ts'
import { liveState, statusOf, type TaskState } from '#shared/records/task-state.ts'
import {
  type RecentItem,
  type RecentMaterial,
  type RecentSession,
  recentItems,
  recentMaterials,
  recentSessions,
  segmentsIn,
} from './resume-rows.ts'

const SESSIONS = 3
const MATERIALS = 4
const ITEMS = 10

/** The recent records of a vesk, from this device's database only. */
export async function resumeContext(
  db: Queryable,
  deviceId: string,
  workspaceId: string,
  states: Pick<SqliteTaskStateRepo, 'list'>,
  now: number,
): Promise<ResumeContext> {
  if (!isTextUpTo(workspaceId, 100) || !workspaceId) throw refusal('checkTheVesk')
  const read = await db.transaction(async () => {
    const vesk = await db.getOptional<{ name: string }>(
      'SELECT name FROM workspaces WHERE id = ? AND deleted_at IS NULL',
      [workspaceId],
    )
    if (!vesk) throw refusal('thisVeskWasDeletedOrCouldNotBeFound')
    await new ActivityStore(db).prune(now)

    // For materials and items, one more is read than is used, to know whether there are more.
    const sessions = []
    for (const session of await recentSessions(db, workspaceId, SESSIONS)) {
      const segments = segmentsIn(session, workspaceId)
      const local = session.originDeviceId === deviceId
      const materials = local ? await recentMaterials(db, session, segments, MATERIALS + 1) : []
      sessions.push({ ...session, local, materials })
    }
    const items = await recentItems(db, workspaceId, ITEMS + 1)
    const veskStates = await states.list(workspaceId)
    return { name: vesk.name, sessions, items: items.map(item => wholeItem(item, workspaceId, veskStates)) }
  })

  return {
    revision: createHash('sha256').update(JSON.stringify(read)).digest('hex'),
    workspaceId,
    workspaceName: read.name,
    sessions: read.sessions.map(toSession),
    itemsLimited: read.items.length > ITEMS,
    items: read.items.slice(0, ITEMS).map(toItem),
  }
}

type WholeItem = Omit<ResumeItem, 'truncated'>

function wholeItem(row: RecentItem, workspaceId: string, states: TaskState[]): WholeItem {
  const { id, kind, title, body, recur } = row
  // An item that comes back from the server unchanged must not change the revision.
  const updatedAt = canonicalInstant(row.updatedAt)
  const stated = { kind, workspaceId, stateId: row.stateId, done: row.done === 1 }
  const status = kind === 'note' ? null : recur ? 'recurring' : statusOf(stated, states)
  const state = stated.done ? undefined : liveState(stated, states)
  return { id, kind, title, body: body ?? '', updatedAt, status, ...(state && { stateName: state.name }) }
}

function toItem(item: WholeItem): ResumeItem {
  const [title, body] = [clip(item.title, 200), clip(item.body, 600)]
  return { ...item, title, body, truncated: title !== item.title || body !== item.body }
}

function toSession(session: RecentSession & { local: boolean; materials: RecentMaterial[] }): ResumeSession {
  const { id, name, startedAt, stoppedAt, groupId, local, materials } = session
  const log = clip(session.log ?? '', 2000)
  return {
    id,
    name,
    startedAt,
    stoppedAt,
    group: groupId !== null,
    local,
    log,
    truncated: log !== (session.log ?? ''),
    materialsLimited: materials.length > MATERIALS,
    materials: materials.slice(0, MATERIALS).map(toMaterial),
  }
}

const toMaterial = ({ id, app, title, url, endedAt, excerpt }: RecentMaterial): ResumeMaterial => ({
  id,
  app,
  title: clip(title ?? '', 300),
  url: activityUrl(url),
  lastSeenAt: endedAt,
  excerpt: excerpt && toExcerpt(excerpt),
})

function toExcerpt(excerpt: NonNullable<RecentMaterial['excerpt']>): ResumeMaterial['excerpt'] {
  const { id, observedAt, status } = excerpt
  const [body, selection] = [clip(excerpt.body, 1200), clip(excerpt.selection, 600)]
  const truncated = excerpt.truncated === 1 || body !== excerpt.body || selection !== excerpt.selection
  return { id, observedAt, status, body, selection, truncated }
}
