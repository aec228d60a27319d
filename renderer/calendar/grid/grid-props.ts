import type { KeyboardEvent, Ref } from 'react'
import { addDays } from '#shared/dates/date-key.ts'
import type { CalendarEntry } from '#shared/records/calendar.ts'
import type { CalendarTask } from '#shared/records/item-list.ts'
import { classes } from '../../ui/classes.ts'
import { key, rangeEntries, type Timing } from '../entries/entry.ts'
import type { LookOf } from '../entries/labels.ts'
import { onTaskLayer } from '../entries/task-entry.ts'
import type { Press } from '../gestures/pointer-gesture.ts'

export interface GridActions {
  select(entry: CalendarEntry): void
  startDrag(press: Press, entry: CalendarEntry): void
  startTaskDrag(press: Press, task: CalendarTask): void
  startResize(press: Press, entry: CalendarEntry): void
  startCreate(press: Press, day: string): void
  /** Opens a new event, by default an all-day one. */
  add(day: string, minute?: number): void
  showDay(day: string): void
  focusSlot(slot: string): void
}

/** The props of the time grid and the month grid. */
export interface GridProps {
  ref: Ref<HTMLDivElement>
  days: string[]
  entries: CalendarEntry[]
  zone: string
  /** The current local time in the zone. */
  now: string
  lookOf: LookOf
  /** The keys of the entry in the editor and of the one being dragged, and the id of the highlighted task. */
  selected: string | null
  dragged: string | null
  highlight: string | null
  /** The editor's unsaved times, shown as an outline. */
  draft: Timing | null
  focusedSlot: string | null
  canAdd: boolean
  loading: boolean
  actions: GridActions
}

export type Marking = Pick<GridProps, 'zone' | 'lookOf' | 'selected' | 'dragged' | 'highlight' | 'actions'>

/** The props of an entry's block that come from the grid. */
export function blockProps(
  entry: CalendarEntry,
  { zone, lookOf, selected, dragged, highlight, actions }: Marking,
) {
  const id = key(entry)
  const marks = classes({
    'is-on': id === selected,
    'is-dragged': id === dragged,
    'is-focused': onTaskLayer(entry) && entry.itemId === highlight,
  })
  return { entry, zone, look: lookOf(entry.calendarId), marks, actions }
}

/** The class of an all-day or month cell if the draft overlaps its day. */
export function draftMark(day: string, { draft, zone }: GridProps): string {
  return draft && rangeEntries([draft], day, addDays(day, 1), zone).length > 0 ? 'is-drafted' : ''
}

const ARROWS: Record<string, { across: number; down: number }> = {
  ArrowLeft: { across: -1, down: 0 },
  ArrowRight: { across: 1, down: 0 },
  ArrowUp: { across: 0, down: -1 },
  ArrowDown: { across: 0, down: 1 },
}

/** Moves the focus from a grid cell with an arrow key. At the grid's edge, the key does nothing. */
export function moveSlotFocus(
  press: KeyboardEvent<HTMLElement>,
  slotAt: (across: number, down: number) => string,
): void {
  const arrow = ARROWS[press.key]
  if (!arrow || press.altKey || press.metaKey || press.ctrlKey || press.shiftKey) return
  press.preventDefault()
  const grid = press.currentTarget.closest('[data-viewport]')
  const slot = grid?.querySelector<HTMLElement>(`[data-slot="${slotAt(arrow.across, arrow.down)}"]`)
  slot?.focus({ preventScroll: true })
  slot?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
}
