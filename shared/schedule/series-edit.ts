import { inputInstant, localInput } from '#shared/dates/wall-clock.ts'
import type { CalendarEntry, EventInput } from '#shared/records/calendar.ts'
import { isoDay } from './days.ts'
import { seriesGuests } from './guests.ts'
import { type SeriesMove, seriesMove, seriesZone } from './series-move.ts'

type Texts = Pick<CalendarEntry, 'title' | 'description' | 'location'>

/** Applies an edit of one occurrence to the whole series: fields that the edit didn't change stay as in the master. */
export function seriesEdit(
  master: CalendarEntry,
  occurrence: CalendarEntry,
  edit: EventInput,
  move = seriesMove(master, null, occurrence, edit),
): EventInput {
  const timeZone = seriesZone(master, edit)
  const { allDay, start, end } = move ? movedTimes(master, move, timeZone) : master
  return {
    ...edit,
    ...editedTexts<Texts>(edit, occurrence, master),
    allDay,
    start,
    end,
    timeZone,
    guests: seriesGuests(master, occurrence, edit.guests),
  }
}

/** An event's texts: those that `edit` changed from what was `seen`, and the others as they are `now`. */
export function editedTexts<Event extends Texts>(
  edit: Event,
  seen: Event,
  now: Event,
): Pick<Event, keyof Texts> {
  const text = <Field extends keyof Texts>(field: Field) => (edit[field] === seen[field] ? now : edit)[field]
  return { title: text('title'), description: text('description'), location: text('location') }
}

function movedTimes(event: CalendarEntry, { anchor, allDay, time, length }: SeriesMove, zone: string) {
  const start = isoDay(anchor).getTime() + time
  const at = (edge: 'start' | 'end', clock: number) => {
    const text = new Date(clock).toISOString().slice(0, 16)
    if (allDay) return text.slice(0, 10)
    // An unchanged time keeps its seconds and, when clocks go back, its choice between the two equal times.
    return !event.allDay && localInput(event[edge], zone) === text ? event[edge] : inputInstant(text, zone)
  }
  return { allDay, start: at('start', start), end: at('end', start + length) }
}
