import { addDays } from '#shared/dates/date-key.ts'
import { deviceZone, inputInstant } from '#shared/dates/wall-clock.ts'
import type { CalendarEntry } from '#shared/records/calendar.ts'
import type { ScheduleChange } from '#shared/records/item.ts'
import type { CalendarTask } from '#shared/records/item-list.ts'
import type { Timebox } from '#shared/records/timebox.ts'
import { taskLabel } from '../../view/notes.ts'
import { addMinutes, DEFAULT_MINUTES } from './days.ts'
import { BLANK_ENTRY, key, type Timing } from './entry.ts'

/** The calendar id of tasks. It is no Google calendar. */
export const TASK_CALENDAR = 'orvanel-tasks'

export const onTaskLayer = ({ calendarId }: Pick<CalendarEntry, 'calendarId'>): boolean =>
  calendarId === TASK_CALENDAR

/** The key that a task's entry has, or will have once it has a date. */
export const taskKey = ({ id }: CalendarTask): string => key({ calendarId: TASK_CALENDAR, id })

/** The entry of a dated, non-repeating task. Null otherwise, and also if a clock change skips its time. */
export function taskEntry(task: CalendarTask, zone = deviceZone()): CalendarEntry | null {
  if (task.kind !== 'task' || !task.dueDate || task.recur) return null
  try {
    const timing = timingOf(task, task.dueDate, zone)
    return entryOf(task, { id: task.id, etag: task.updatedAt, ...timing })
  } catch {
    return null
  }
}

export function timeboxEntry({ id, updatedAt, start, end }: Timebox, task: CalendarTask): CalendarEntry {
  return entryOf(task, { id, timeboxId: id, etag: updatedAt, start, end, allDay: false, readOnly: true })
}

export function scheduleSeen({
  dueDate,
  startTime,
  endTime,
  horizon,
  recur,
}: CalendarTask): ScheduleChange['seen'] {
  return { dueDate, startTime, endTime, horizon, recur }
}

function timingOf({ startTime, endTime }: CalendarTask, day: string, zone: string): Timing {
  if (!startTime) return { allDay: true, start: day, end: addDays(day, 1) }
  const start = inputInstant(`${day}T${startTime}`, zone)
  if (!endTime) return { allDay: false, start, end: addMinutes(start, DEFAULT_MINUTES) }
  const endDay = endTime > startTime ? day : addDays(day, 1)
  return { allDay: false, start, end: inputInstant(`${endDay}T${endTime}`, zone) }
}

function entryOf(task: CalendarTask, own: Timing & Partial<CalendarEntry> & { id: string }): CalendarEntry {
  return {
    ...BLANK_ENTRY,
    ...own,
    calendarId: TASK_CALENDAR,
    title: taskLabel(task),
    itemId: task.id,
    done: task.done,
    workspaceId: task.workspaceId,
    description: task.text ?? '',
  }
}
