import { revivedBody } from '#shared/body/decode.ts'
import { sha256Hex } from '#shared/body/hash.ts'
import { horizonRung } from '#shared/dates/horizon.ts'
import { parseRecur } from '#shared/dates/recur.ts'
import { refusal } from '#shared/language/refusal.ts'
import { type Item, isNoteCategory, isPriority, readNoteOrigin } from '#shared/records/item.ts'
import { validateTagIds } from '#shared/records/tag-ids.ts'
import { holdsText, newItem, pairFields } from './creation.ts'
import type { ItemCore } from './item-core.ts'
import { isDateShaped, isTimeShaped, setRecur } from './ladder.ts'
import { type NoteRange, noteRange } from './note-range.ts'
import { validDate } from './properties.ts'
import { hasSection } from './sections.ts'

/** The values of a new item; malformed ones are ignored. */
export type ReviveInput = Pick<
  Item,
  'kind' | 'title' | 'body' | 'workspaceId' | 'dueDate' | 'horizon' | 'startTime' | 'endTime' | 'recur'
> & {
  bodyDoc?: string | null
  noteCategory?: string | null
  sectionId?: string | null
  deadlineDate?: string | null
  stateId?: string | null
  tagIds?: string[]
  priority?: string | null
  noteOrigin?: unknown
}

/** Makes a new item from the values of an old one; no schedule is read from its title. */
export async function revive(core: ItemCore, input: ReviveInput): Promise<Item> {
  const { kind, workspaceId, sectionId, priority, noteCategory, deadlineDate } = input
  const title = input.title.trim()
  const pair = revivedBody(input.body, input.bodyDoc ?? null)
  if (!title && !(kind === 'note' && holdsText(pair))) throw refusal('enterSomeContent')
  if (workspaceId !== null) await core.mustHaveVesk(workspaceId)

  const isTask = kind === 'task'
  const rule = isTask && parseRecur(input.recur)
  const noteOrigin = readNoteOrigin(input.noteOrigin)
  const inSection = isTask && workspaceId && sectionId && (await hasSection(core, workspaceId, sectionId))
  const item = newItem(core, {
    kind,
    noteCategory: isNoteCategory(noteCategory) ? noteCategory : null,
    title,
    ...pairFields(pair),
    ...(noteOrigin && { noteOrigin }),
    workspaceId,
    sectionId: inSection ? sectionId : null,
    ...ladderOf(input),
    deadlineDate: isTask && !rule && validDate(deadlineDate) ? deadlineDate : null,
    stateId: await core.normalizedState(kind, workspaceId, input.stateId ?? null),
    tagIds: validateTagIds(input.tagIds ?? []),
    priority: isTask && isPriority(priority) ? priority : null,
  })
  await core.items.insert(item)
  return rule ? setRecur(core, item.id, input.recur!) : item
}

/** Makes a task from a range of a note's text; it stores the text and its position. */
export async function extract(
  core: ItemCore,
  noteId: string,
  seen: Pick<Item, 'title' | 'body' | 'workspaceId'>,
  range: NoteRange,
  title: string,
): Promise<Item> {
  const note = await core.mustGet(noteId)
  const unchanged =
    note.kind === 'note' &&
    seen.title === note.title &&
    seen.body === note.body &&
    seen.workspaceId === note.workspaceId
  if (!unchanged) throw refusal('theSourceChangedKeepYourDraftTitlesAndCheck')

  const copy = note.body ?? ''
  const { start, end, text } = noteRange(copy, range)
  return revive(core, {
    kind: 'task',
    title,
    body: null,
    workspaceId: note.workspaceId,
    dueDate: null,
    horizon: null,
    startTime: null,
    endTime: null,
    recur: null,
    noteOrigin: { version: 1, noteId, bodyRevision: sha256Hex(copy), start, end, quote: text },
  })
}

/** A date overrides a horizon, and times need a date. */
function ladderOf(input: ReviveInput): Pick<Item, 'dueDate' | 'horizon' | 'startTime' | 'endTime'> {
  const { kind, dueDate, horizon, startTime, endTime } = input
  if (kind !== 'task') return { dueDate: null, horizon: null, startTime: null, endTime: null }
  const date = isDateShaped(dueDate) ? dueDate : null
  const start = date && isTimeShaped(startTime) ? startTime : null
  return {
    dueDate: date,
    horizon: !date && horizon && horizonRung(horizon) ? horizon : null,
    startTime: start,
    endTime: start && isTimeShaped(endTime) ? endTime : null,
  }
}
