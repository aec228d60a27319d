import { addDays } from '#shared/dates/date-key.ts'
import { inputInstant, localInput } from '#shared/dates/wall-clock.ts'
import type { EventInput } from '#shared/records/calendar.ts'
import { DAY_MS, repeatDay } from './days.ts'
import { repeatDays } from './repeat-days.ts'

/** The occurrences that an input would have from `first` to before `end`, with those that reach into that range. */
export function repeatPreview(input: EventInput, first: string, end: string, zone: string): EventInput[] {
  if (!input.repeat) return [input]
  const length = Date.parse(input.end) - Date.parse(input.start)
  const lengthInDays = Math.ceil(length / DAY_MS)
  const days = repeatDays(input.repeat, repeatDay(input, zone), addDays(first, -lengthInDays), end)
  if (input.allDay) return days.map(day => ({ ...input, start: day, end: addDays(day, lengthInDays) }))

  const time = localInput(input.start, zone).slice(11)
  return days.map(day => {
    // Google, too, moves a start that falls into a clock change later.
    const start = inputInstant(`${day}T${time}`, zone, true)
    return { ...input, start, end: new Date(Date.parse(start) + length).toISOString() }
  })
}
