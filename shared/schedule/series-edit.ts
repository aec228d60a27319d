import { inputInstant, localInput } from '#shared/dates/wall-clock.ts'
import type { CalendarEntry, EventInput } from '#shared/records/calendar.ts'
import { seriesGuests } from './guests.ts'

/** Carries an edit made on one occurrence over to the whole series: what the edit left alone stays as the master has it. */
export function seriesEdit(master: CalendarEntry, occurrence: CalendarEntry, edit: EventInput): EventInput {
  const zone = master.timeZone ?? 'UTC'

  /** Times are shifted on the clock, so that a clock change between master and occurrence adds no hour. */
  function shifted(side: 'start' | 'end'): string {
    const unchanged =
      edit.allDay === occurrence.allDay && Date.parse(edit[side]) === Date.parse(occurrence[side])
    if (unchanged && edit.allDay === master.allDay) return master[side]
    const wall = (event: EventInput) =>
      Date.parse(event.allDay ? `${event[side]}T00:00Z` : `${localInput(event[side], zone)}Z`)
    const moved = new Date(wall(master) + wall(edit) - wall(occurrence)).toISOString()
    return edit.allDay ? moved.slice(0, 10) : inputInstant(moved.slice(0, 16), zone)
  }
  const text = (field: 'title' | 'description' | 'location') =>
    edit[field] === occurrence[field] ? master[field] : edit[field]

  return {
    ...edit,
    title: text('title'),
    description: text('description'),
    location: text('location'),
    start: shifted('start'),
    end: shifted('end'),
    timeZone: zone,
    guests: seriesGuests(master, occurrence, edit.guests),
  }
}
