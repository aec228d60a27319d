import { firstPlainLine } from '#shared/body/plain-text.ts'
import { refusal } from '#shared/language/refusal.ts'
import { type Item, type ItemKind, type RoomList, UNTITLED } from '#shared/records/item.ts'
import { liveState, stateNameKey } from '#shared/records/task-state.ts'
import { holdsText } from './creation.ts'
import type { ItemCore } from './item-core.ts'

export async function rename(core: ItemCore, id: string, title: string): Promise<RoomList> {
  const item = await core.mustGet(id)
  const clean = title.trim()
  if (!clean && !(item.kind === 'note' && holdsText({ body: item.body, bodyDoc: item.bodyDoc ?? null }))) {
    throw refusal('enterSomeContent')
  }
  return core.roomOf(await core.write(item, { title: clean }))
}

/** Never blank. A task can lack a title when one device emptied it while another turned the note into a task. */
export const taskTitle = (item: Item): string => item.title.trim() || firstPlainLine(item) || UNTITLED

/** Turns a note into a task or a task into a note, which loses its schedule. */
export async function setKind(core: ItemCore, id: string, kind: ItemKind): Promise<Item> {
  const item = await core.mustGet(id)
  if (kind === 'task') return core.write(item, { kind, title: taskTitle(item), stateId: null })
  return core.write(item, {
    kind,
    sectionId: null,
    done: false,
    completedAt: null,
    dueDate: null,
    horizon: null,
    startTime: null,
    endTime: null,
    recur: null,
    stateId: null,
  })
}

/** Moves an item to a vesk, or out of any; a task gets the state of the same name there. */
export async function assign(core: ItemCore, id: string, workspaceId: string | null): Promise<Item> {
  const item = await core.mustGet(id)
  if (workspaceId !== null) await core.mustHaveVesk(workspaceId)
  if (workspaceId === item.workspaceId) return core.write(item, { workspaceId })
  return core.write(item, { workspaceId, sectionId: null, stateId: await stateIn(core, item, workspaceId) })
}

async function stateIn(core: ItemCore, item: Item, workspaceId: string | null): Promise<string | null> {
  const states = await core.states()
  const current = liveState({ ...item, done: false }, states)
  if (!current || !workspaceId) return null

  const there = states
    .filter(state => state.workspaceId === workspaceId)
    .sort((a, b) => a.sortOrder - b.sortOrder || (a.id < b.id ? -1 : 1))
  const key = stateNameKey(current.name)
  return (there.find(state => stateNameKey(state.name) === key) ?? there[0])?.id ?? null
}
