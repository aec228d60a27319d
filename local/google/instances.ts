import type { GoogleEvent } from './event-fields.ts'
import { readStamp, startsOf } from './recurrence.ts'
import type { EventTime } from './times.ts'
import { DAY, writeInZone } from './zones.ts'

/**
 * The instances of a series by its rule, without its exceptions: at least the first `limit` that end after
 * `from` and begin before `to`, and perhaps a few more around them.
 */
export function instancesOf(master: GoogleEvent, zone: string, from: number, to: number, limit: number) {
  // Days are in the calendar's zone, which differs from UTC by less than a day.
  const earliest = from - lengthOf(master) - DAY
  const spare = Math.ceil((lengthOf(master) + 2 * DAY) / DAY) + 1
  const starts = startsOf(master.recurrence!, master.start!, earliest, to + DAY, limit + spare)
  return starts.map(at => instanceAt(master, at, zone))
}

/** The instance with this id, if the master's rule has it. */
export function instanceById(master: GoogleEvent, id: string, zone: string): GoogleEvent | undefined {
  const at = readStamp(id.slice(`${master.id}_`.length))
  if (!master.recurrence || Number.isNaN(at)) return undefined
  if (!startsOf(master.recurrence, master.start!, at, at, 1).length) return undefined
  const instance = instanceAt(master, at, zone)
  return instance.id === id ? instance : undefined
}

function instanceAt(master: GoogleEvent, at: number, zone: string): GoogleEvent {
  const { recurrence: _recurrence, ...fields } = master
  const moved = (time: EventTime, to: number): EventTime =>
    time.date
      ? { ...time, date: new Date(to).toISOString().slice(0, 10) }
      : { ...time, dateTime: writeInZone(to, zone) }
  const stamp = new Date(at).toISOString().replace(/[-:]|\.\d+/g, '')
  const start = moved(master.start!, at)
  return {
    ...fields,
    id: `${master.id}_${start.date ? stamp.slice(0, 8) : stamp}`,
    start,
    end: moved(master.end!, at + lengthOf(master)),
    recurringEventId: master.id!,
    originalStartTime: start,
  }
}

const lengthOf = ({ start, end }: GoogleEvent) =>
  Date.parse(end!.date ?? end!.dateTime!) - Date.parse(start!.date ?? start!.dateTime!)
