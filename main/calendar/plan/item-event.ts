import { hhmm } from '#shared/dates/clock.ts'
import { addDays } from '#shared/dates/date-key.ts'
import type { EventPatch } from '../google/types.ts'
import { type ItemProjectionSpec, type ProjectionSpec, timeboxKey } from './projection-spec.ts'

/** The length of a task with a start time and no end time. */
export const DEFAULT_ITEM_MINUTES = 30

/** A date and a time of day, without a time zone. */
export interface WallTime {
  date: string
  time: string
}

type When = Required<Pick<EventPatch, 'start' | 'end'>>

/** The event of a task or timebox. A patch also removes fields that an earlier version of the event may have had. */
export function itemBody(spec: ProjectionSpec, timeZone: string, patch: boolean): EventPatch {
  const source: Record<string, string> =
    'timeboxId' in spec
      ? {
          orvanelItemId: timeboxKey(spec.timeboxId),
          orvanelTimeboxId: spec.timeboxId,
          orvanelTaskId: spec.itemId,
        }
      : { orvanelItemId: spec.itemId }
  return {
    summary: spec.title,
    ...itemWhen(spec, timeZone, patch),
    extendedProperties: {
      private: spec.workspaceId || patch ? { ...source, orvanelWorkspaceId: spec.workspaceId } : source,
    },
  }
}

/** Google merges a patch into the event, so changing between all-day and timed needs null for the other form. */
export function itemWhen(spec: ProjectionSpec, timeZone: string, patch: boolean): When {
  const timed = patch ? { date: null } : {}
  if ('timeboxId' in spec) {
    return { start: { dateTime: spec.start, ...timed }, end: { dateTime: spec.end, ...timed } }
  }
  if (!spec.startTime) {
    const allDay = patch ? { dateTime: null } : {}
    return { start: { date: spec.date, ...allDay }, end: { date: addDays(spec.date, 1), ...allDay } }
  }
  const { start, end } = itemSpan({ ...spec, startTime: spec.startTime })
  return {
    start: { dateTime: localStamp(start), timeZone, ...timed },
    end: { dateTime: localStamp(end), timeZone, ...timed },
  }
}

/** An end that isn't later than the start is on the next day. */
export function itemSpan(spec: Pick<ItemProjectionSpec, 'date' | 'endTime'> & { startTime: string }): {
  start: WallTime
  end: WallTime
} {
  const { date, startTime } = spec
  const endTime = spec.endTime ?? minutesLater(startTime, DEFAULT_ITEM_MINUTES)
  return {
    start: { date, time: startTime },
    end: { date: endTime > startTime ? date : addDays(date, 1), time: endTime },
  }
}

export const localStamp = ({ date, time }: WallTime): string => `${date}T${time}:00`

/** Never throws: Google refuses an invalid time, and then only this event fails. */
function minutesLater(time: string, minutes: number): string {
  const [hour = 0, minute = 0] = time.split(':').map(Number)
  const later = hour * 60 + minute + minutes
  return hhmm({ hour: Math.floor(later / 60) % 24, minute: later % 60 })
}
