import { addDays } from '#shared/dates/date-key.ts'
import type { EventPatch } from '../google/types.ts'
import { type ItemProjectionSpec, type ProjectionSpec, timeboxKey } from './projection-spec.ts'

/** The length of a task that has a start time and no end. */
export const DEFAULT_ITEM_MINUTES = 30

/** A day and a time on the clock, in no zone. */
export interface WallTime {
  date: string
  time: string
}

type When = Required<Pick<EventPatch, 'start' | 'end'>>

/** The event of a task or timebox. A patch also removes what an earlier version of the event may have had. */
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

/** Google merges a patch into the event, so going from all-day to timed or back needs the other form nulled. */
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

/** An end that isn't later than the start lies on the next day. */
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

const minutesLater = (time: string, minutes: number) =>
  new Date(Date.parse(`1970-01-01T${time}Z`) + minutes * 60_000).toISOString().slice(11, 16)
