import type { GoogleEvent } from '#main/calendar/google/types.ts'
import { itemWhen } from '#main/calendar/plan/item-event.ts'
import type { ProjectionSpec } from '#main/calendar/plan/projection-spec.ts'
import { localInput } from '#shared/dates/wall-clock.ts'
import type { Wanted } from './wanted.ts'

/** A row's values before an upload changed them. */
export type Former = Partial<
  Record<
    'title' | 'description' | 'status' | 'date' | 'startTime' | 'endTime' | 'start' | 'end',
    string | null
  >
>

/**
 * The spec that a device last wrote to an event, or null if the whole event has to be written again. A field
 * is outdated only if it shows an earlier value of its row. Any other difference is the user's own edit in
 * Google, and is kept.
 */
export function lastWritten(
  event: GoogleEvent,
  wanted: NonNullable<Wanted>,
  formers: Former[],
  timeZone: string,
): Wanted {
  const written = (field: 'title' | 'description', shown: string, current: string) =>
    formers.some(former => field in former && (former[field] ?? '') === shown) ? shown : current
  const title = written('title', event.summary ?? '', wanted.title)
  if ('sessionId' in wanted) {
    return {
      ...wanted,
      title,
      description: written('description', event.description ?? '', wanted.description),
    }
  }

  const showsTimeOf = (former: Former) =>
    former.date !== null && showsTime(event, { ...wanted, ...former } as ProjectionSpec, timeZone)
  const isOutdated =
    title !== wanted.title ||
    (event.extendedProperties?.private?.orvanelWorkspaceId ?? null) !== wanted.workspaceId ||
    (!showsTime(event, wanted, timeZone) && formers.some(showsTimeOf))
  return isOutdated ? null : wanted
}

function showsTime(event: GoogleEvent, spec: ProjectionSpec, timeZone: string): boolean {
  // The device that wrote the event may have had another time zone.
  const when = itemWhen(spec, event.start?.timeZone ?? timeZone, false)
  return (['start', 'end'] as const).every(side => {
    const { date, dateTime, timeZone: zone } = when[side]
    const shown = event[side]?.dateTime
    if (!dateTime || !shown) return event[side]?.date === date && dateTime === shown
    return zone
      ? `${localInput(shown, zone)}:00` === dateTime
      : Math.abs(Date.parse(shown) - Date.parse(dateTime)) < 1000
  })
}
