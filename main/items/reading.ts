import type { Item, RoomList } from '#shared/records/item.ts'
import type { TaskTitle } from '#shared/records/item-list.ts'
import type { ItemCore } from './item-core.ts'

/** The live items of both kinds, without those finished before today. */
export async function list(core: ItemCore): Promise<Item[]> {
  const { open, doneToday } = core.split(await core.items.listCurrent(core.midnight()))
  return [...open, ...doneToday]
}

export async function get(core: ItemCore, id: string): Promise<Item | null> {
  const item = await core.items.get(id)
  return item && core.view(item)
}

export const listRoom = (core: ItemCore, workspaceId: string): Promise<RoomList> => core.listRoom(workspaceId)

export const taskTitles = (core: ItemCore, workspaceId: string): Promise<TaskTitle[]> =>
  core.items.listTaskTitles(workspaceId)

/** Newest first, by creation: editing an old note doesn't move it. */
export const listRoomNotes = (core: ItemCore, workspaceId: string): Promise<Item[]> =>
  core.items.listNotes(workspaceId)

/** One-off tasks, finished ones included: the calendar keeps them on their day. */
export async function calendarTasks(core: ItemCore): Promise<Item[]> {
  const items = await core.items.list()
  return items.filter(item => item.kind === 'task' && !item.recur)
}

/** What a vesk finished since an instant: offered for the log line of a session. */
export async function logCandidates(core: ItemCore, workspaceId: string, fromIso: string): Promise<Item[]> {
  const from = Date.parse(fromIso)
  if (Number.isNaN(from)) return []
  const now = core.now().getTime()
  const finishedAt = (item: Item) => Date.parse(item.completedAt ?? '')
  const items = await core.items.listCurrentTasks(workspaceId, new Date(from).toISOString())
  return items
    .filter(item => finishedAt(item) >= from && finishedAt(item) <= now)
    .sort((a, b) => finishedAt(a) - finishedAt(b))
}
