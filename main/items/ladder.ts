import { dateKey } from '#shared/dates/date-key.ts'
import { horizonRung } from '#shared/dates/horizon.ts'
import { firstDue, parseRecur, recurToStore } from '#shared/dates/recur.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { Item, ScheduleChange } from '#shared/records/item.ts'
import type { ItemCore } from './item-core.ts'

// A task is scheduled in one of four ways: someday, a horizon, a date, or a date with a time. Setting a date
// clears the horizon, and setting a horizon clears the date with its times.

/** Sets date and times in one write, so that a new date is never uploaded with the old times. */
export async function schedule(core: ItemCore, id: string, change: ScheduleChange): Promise<Item> {
  const item = await core.mustGet(id)
  if (item.kind !== 'task' || item.recur !== null) {
    throw refusal('onlyNonRecurringTasksCanBeMovedBetweenDate')
  }
  if (!change?.seen) throw refusal('theTaskScheduleIsInvalid')
  const { dueDate, startTime, endTime, seen } = change
  if (SCHEDULE.some(field => seen[field] !== item[field])) {
    throw refusal('theTaskScheduleChangedElsewhereReviewItBeforeTrying')
  }
  if (dueDate !== null && !isCalendarDate(dueDate)) throw refusal('checkTheDate')
  if (![startTime, endTime].every(time => time === null || isClockTime(time))) throw refusal('checkTheTime')
  if ((startTime && !dueDate) || (endTime && !startTime) || (startTime && startTime === endTime)) {
    throw refusal('checkTheStartAndEndTimes')
  }
  return core.write(item, { dueDate, startTime, endTime, horizon: null })
}

export async function setDue(core: ItemCore, id: string, dueDate: string | null): Promise<Item> {
  const item = await core.mustGet(id)
  if (dueDate === null) return core.write(item, { dueDate, ...NO_TIMES })
  if (!isDateShaped(dueDate)) throw refusal('theDateFormatIsInvalid')
  return core.write(item, { dueDate, horizon: null })
}

export async function setHorizon(core: ItemCore, id: string, horizon: string | null): Promise<Item> {
  const item = await core.mustGet(id)
  if (horizon === null) return core.write(item, { horizon })
  if (!horizonRung(horizon)) throw refusal('useAHorizonSuchAs2026W36202609')
  if (item.recur !== null) throw refusal('recurringTasksCannotHaveAHorizon')
  return core.write(item, { horizon, dueDate: null, ...NO_TIMES })
}

/** Schedules a task in any of these ways; neither a date nor a horizon means someday. */
export async function place(
  core: ItemCore,
  id: string,
  dueDate: string | null,
  horizon: string | null,
): Promise<Item> {
  const item = await core.mustGet(id)
  if (item.kind !== 'task') throw refusal('notesHaveNoSchedule')
  if (dueDate !== null && !isDateShaped(dueDate)) throw refusal('theDateFormatIsInvalid')
  if (horizon !== null && !horizonRung(horizon)) throw refusal('useAHorizonSuchAs2026W36202609')
  if (dueDate !== null) return core.write(item, { dueDate, horizon: null })
  if (item.recur !== null) throw refusal('recurringTasksCannotHaveAHorizon')
  return core.write(item, { dueDate, horizon, ...NO_TIMES })
}

export async function setTime(
  core: ItemCore,
  id: string,
  startTime: string | null,
  endTime: string | null,
): Promise<Item> {
  const item = await core.mustGet(id)
  if (![startTime, endTime].every(time => time === null || isTimeShaped(time))) {
    throw refusal('theTimeFormatIsInvalid')
  }
  if (startTime !== null && item.dueDate === null) throw refusal('chooseADateFirst')
  return core.write(item, { startTime, endTime: startTime === null ? null : endTime })
}

/** Sets the repeat rule, or removes it; an undated task gets the date of its first occurrence. */
export async function setRecur(core: ItemCore, id: string, text: string): Promise<Item> {
  const item = await core.mustGet(id)
  const recur = recurToStore(text) || null
  const rule = parseRecur(recur)
  if (recur !== null && !rule) throw refusal('useDailyEveryMonWedFriEveryMonthOn')
  if (!rule) return core.write(item, { recur: null, done: item.recur === null && item.done })
  return core.write(item, {
    recur,
    done: false,
    stateId: item.recur === null ? null : item.stateId,
    dueDate: item.dueDate ?? firstDue(rule, dateKey(core.now())),
    horizon: null,
  })
}

// Each operation checks dates and times differently. Keep it so: other devices have stored what each accepts.

export const isDateShaped = (text: unknown): text is string =>
  typeof text === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(text)

export const isTimeShaped = (text: unknown): text is string =>
  typeof text === 'string' && /^\d{2}:\d{2}$/.test(text)

export function isCalendarDate(text: unknown): text is string {
  if (!isDateShaped(text)) return false
  const noon = new Date(`${text}T12:00:00Z`)
  return !Number.isNaN(noon.getTime()) && noon.toISOString().startsWith(text)
}

const isClockTime = (text: unknown) => typeof text === 'string' && /^([01]\d|2[0-3]):[0-5]\d$/.test(text)

const NO_TIMES = { startTime: null, endTime: null }

const SCHEDULE = ['dueDate', 'startTime', 'endTime', 'horizon', 'recur'] as const
