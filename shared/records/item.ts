import { parseJson } from './reading.ts'
import type { StateRef } from './task-state.ts'

export type ItemKind = 'task' | 'note'

export const NOTE_CATEGORIES = ['plan', 'meeting', 'decision', 'reference'] as const
export type NoteCategory = (typeof NOTE_CATEGORIES)[number]

export const TASK_PRIORITIES = ['high', 'medium', 'low'] as const
export type TaskPriority = (typeof TASK_PRIORITIES)[number]

export const isNoteCategory = (value: unknown): value is NoteCategory =>
  NOTE_CATEGORIES.includes(value as NoteCategory)

export const isPriority = (value: unknown): value is TaskPriority =>
  TASK_PRIORITIES.includes(value as TaskPriority)

/** A task or a note, depending on `kind`. */
export interface Item {
  /** A state of the item's own vesk; null means the vesk's to-do state, and is the value of every note. */
  stateId: string | null
  tagIds: string[]
  id: string
  kind: ItemKind
  noteCategory: NoteCategory | null
  title: string
  /** The markdown copy of the body; null when it is empty. */
  body: string | null
  /** The stored document of the body; the markdown copy can lack some of its formatting. */
  bodyDoc?: string
  noteOrigin?: NoteOrigin
  workspaceId: string | null
  sectionId: string | null
  done: boolean
  completedAt: string | null
  dueDate: string | null
  deadlineDate: string | null
  /** A week, month or year in which an undated task is to be done. */
  horizon: string | null
  startTime: string | null
  endTime: string | null
  /** The repeat rule as the user typed it, but with 매월 for 매달. */
  recur: string | null
  /** A task's state as older versions stored it; null on every new row. */
  progress: 'in_progress' | 'waiting' | null
  priority: TaskPriority | null
  createdAt: string
  updatedAt: string
  deletedAt: string | null
}

/** The defaults of a new item; only its title, kind and times are missing. */
export const BLANK_ITEM = {
  noteCategory: null,
  body: null,
  workspaceId: null,
  sectionId: null,
  stateId: null,
  done: false,
  completedAt: null,
  dueDate: null,
  deadlineDate: null,
  horizon: null,
  startTime: null,
  endTime: null,
  recur: null,
  progress: null,
  priority: null,
  deletedAt: null,
} as const satisfies Partial<Item>

/** The title of an item that has neither a title nor a first line to take it from. */
export const UNTITLED = '제목 없음'

/** Whether the item has an event in the plan calendar: a live one-off task with a date does. */
export const projectable = (item: Pick<Item, 'deletedAt' | 'kind' | 'recur' | 'dueDate'>): boolean =>
  item.deletedAt === null && item.kind === 'task' && item.recur === null && item.dueDate !== null

/** The passage of a note from which a task was made. */
export interface NoteOrigin {
  version: 1
  noteId: string
  /** SHA-256 of the note's markdown copy at that moment. */
  bodyRevision: string
  start: number
  end: number
  quote: string
}

/**
 * The origin in a stored text or a record; null when there is none or it can't be read. An item with a
 * damaged origin stays usable, and the stored text isn't changed.
 */
export function readNoteOrigin(raw: unknown): NoteOrigin | null {
  const value = (typeof raw === 'string' ? parseJson(raw) : raw) as NoteOrigin | null | undefined
  if (typeof value !== 'object' || value === null) return null
  const { version, noteId, bodyRevision, start, end, quote } = value
  const readable =
    version === 1 &&
    typeof noteId === 'string' &&
    typeof bodyRevision === 'string' &&
    /^[0-9a-f]{64}$/.test(bodyRevision) &&
    Number.isSafeInteger(start) &&
    Number.isSafeInteger(end) &&
    start >= 0 &&
    start < end &&
    typeof quote === 'string'
  return readable ? { version, noteId, bodyRevision, start, end, quote } : null
}

/** One completion of a task; `round` is the local date on which it was made. */
export interface Completion {
  id: string
  itemId: string
  completedAt: string
  round: string
}

/** The tasks of one vesk: the open ones, and those finished since midnight. */
export interface RoomList {
  open: Item[]
  doneToday: Item[]
}

export interface ItemInput {
  title: string
  kind?: ItemKind
  /** Markdown. */
  body?: string | null
  /** The body as a doc key, in place of markdown. */
  doc?: string
  noteCategory?: NoteCategory | null
  workspaceId?: string | null
  sectionId?: string | null
  stateId?: string | null
  priority?: TaskPriority | null
  dueDate?: string | null
  horizon?: string | null
}

export interface ScheduleChange {
  dueDate: string | null
  startTime: string | null
  endTime: string | null
  seen: Pick<Item, 'dueDate' | 'startTime' | 'endTime' | 'horizon' | 'recur'>
}

/** The fields that a status change compares with the current task. */
export const STATUS_SEEN = [
  'kind',
  'workspaceId',
  'stateId',
  'done',
  'completedAt',
  'recur',
  'dueDate',
] as const

export interface StatusChange {
  to: StateRef
  seen: Pick<Item, (typeof STATUS_SEEN)[number]>
}

export interface SectionChange {
  sectionId: string | null
  seen: Pick<Item, 'workspaceId' | 'sectionId'>
}

export interface ItemSave {
  title: string
  /** The editor's document as text; '' for an empty one. */
  doc: string
  seen: { title: string; body: string | null; bodyDoc?: string | null }
}

/** Saving an outdated view isn't an error: the editor merges `current` and saves again. */
export type SaveResult = { ok: true; item: Item } | { ok: false; current: Item }

export interface TrashedItem extends Item {
  purgeAt: string
}
