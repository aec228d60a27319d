// A series change takes up to three writes, and the answer to any of them can be lost. These markers, stored
// in private properties of the events, tell a retry on any device which writes are done.
import { refusal } from '#shared/language/refusal.ts'
import { fieldsOf, isText, parseJson } from '#shared/records/reading.ts'
import type { GoogleEvent } from '../google/types.ts'
import { checkEtag, checkIdentifier, checkText, requestId } from './checks.ts'
import { type AccountCalendar, privateProperties } from './entry.ts'
import { fingerprint } from './keys.ts'

/** On the new series of a split, until the previous one has been trimmed. */
export interface SplitMarker {
  /** The previous master, and its etag when the split began. */
  id: string
  etag: string
  /** The start of the new series. */
  cut: string
  request: string
  /** The new series as it was created, as `markedContent` or, from earlier versions, as its fingerprint. */
  content: string
  /** `content` includes the guests. Always true now, but markers of earlier versions may lack it. */
  guests: boolean
  /** The previous master's `timesKey` when the split began; earlier versions didn't write one. */
  previous?: string
}

export function writeSplitMarker(marker: SplitMarker): string {
  const { id, etag, cut, request, content, guests, previous } = marker
  const text = JSON.stringify({ id, etag, cut, request, content, guests, previous })
  // Google silently cuts off longer values.
  if (text.length > 1024) throw refusal('theRecurrenceChangeInformationIsTooLarge')
  return text
}

export function readSplitMarker(text: string): SplitMarker {
  const { id, etag, cut, request, content, guests, previous } = fieldsOf(parseJson(text))
  return {
    id: checkIdentifier(id),
    etag: checkEtag(etag),
    request: requestId(request),
    cut: checkText(cut, 64),
    content: String(content),
    guests: guests === true,
    ...(isText(previous) && { previous }),
  }
}

/**
 * The last change of a series, in the private property `orvanelCalendarChange`: the JSON of {request, content, guests},
 * or "split:", the request, ":" and the new series on a previous series that a split has trimmed.
 */
export type ChangeMarker = string

/** Stores that the request with this `stamp` gave an event this `markedContent`. */
export const changeMarker = (stamp: string, content: string): ChangeMarker =>
  JSON.stringify({ request: stamp, content, guests: true })

/** The change marker of the previous series once a split has trimmed it. */
export const trimMarker = (request: string, newSeriesId: string): ChangeMarker =>
  `split:${request}:${newSeriesId}`

/** Whether this request has been applied to the event, and the event hasn't changed since. */
export function isApplied(stamp: string, event: GoogleEvent, calendar: AccountCalendar): boolean {
  const { request, content, guests } = fieldsOf(
    parseJson(privateProperties(event).orvanelCalendarChange ?? null),
  )
  return request === stamp && isAsMarked(event, calendar, { content, guests: guests === true })
}

/**
 * Identifies what a series change wrote. Google may store texts in another form than they were sent, so only
 * the title's letters and digits count.
 */
export function markedContent(event: GoogleEvent, calendar: AccountCalendar): string {
  const summary = event.summary?.normalize().replace(/[^\p{L}\p{N}]/gu, '')
  return fingerprint({ ...event, summary, description: '', location: '' }, calendar)
}

/** Whether an event hasn't changed since the marker was written. */
export const isAsMarked = (
  event: GoogleEvent,
  calendar: AccountCalendar,
  { content, guests }: { content: unknown; guests: boolean },
): boolean => content === markedContent(event, calendar) || content === fingerprint(event, calendar, guests)
