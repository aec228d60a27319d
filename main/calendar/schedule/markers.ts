// A series change takes up to three writes, and the answer to any of them can be lost. These markers, stored
// in private properties of the events, tell a retry on any device which writes are done.
import { refusal } from '#shared/language/refusal.ts'
import { fieldsOf, isText, parseJson } from '#shared/records/reading.ts'
import type { GoogleEvent } from '../google/types.ts'
import { checkEtag, checkIdentifier, checkText, requestId } from './checks.ts'
import { type AccountCalendar, privateProperties } from './entry.ts'
import { fingerprint } from './keys.ts'

/** What a series change wrote, to tell later whether the event has changed since. */
interface Written {
  /** The event's fingerprint, which includes its guests. */
  content: unknown
  guests: true
  /** The event's `looseContent`. */
  loose: unknown
}

/** On the new series of a split, until the previous one has been trimmed. */
export interface SplitMarker extends Written {
  /** The previous master, and its etag when the split began. */
  id: string
  etag: string
  /** The start of the new series. */
  cut: string
  request: string
  /** The previous master's `timesKey` when the split began; earlier versions didn't write one. */
  previous?: string
}

export function writeSplitMarker(marker: SplitMarker): string {
  const { id, etag, cut, request, content, guests, previous, loose } = marker
  const text = JSON.stringify({ id, etag, cut, request, content, guests, previous, loose })
  // Google silently cuts off longer values.
  if (text.length > 1024) throw refusal('theRecurrenceChangeInformationIsTooLarge')
  return text
}

export function readSplitMarker(text: string): SplitMarker {
  const fields = fieldsOf(parseJson(text))
  const { id, etag, cut, request, previous } = fields
  return {
    id: checkIdentifier(id),
    etag: checkEtag(etag),
    request: requestId(request),
    cut: checkText(cut, 64),
    ...readWritten(fields),
    ...(isText(previous) && { previous }),
  }
}

/**
 * The last change of a series, in the private property `orvanelCalendarChange`: the JSON of its request and `Written`, or
 * "split:", the request, ":" and the new series on a previous series that a split has trimmed.
 */
export type ChangeMarker = string

/** Stores what the request with this `stamp` has written. */
export const changeMarker = (stamp: string, written: Written): ChangeMarker =>
  JSON.stringify({ request: stamp, ...written })

/** The change marker of the previous series once a split has trimmed it. */
export const trimMarker = (request: string, newSeriesId: string): ChangeMarker =>
  `split:${request}:${newSeriesId}`

/** Whether this request has been applied to the event, and the event hasn't changed since. */
export function isApplied(stamp: string, event: GoogleEvent, calendar: AccountCalendar): boolean {
  const marker = fieldsOf(parseJson(privateProperties(event).orvanelCalendarChange ?? null))
  return marker.request === stamp && isAsMarked(event, calendar, readWritten(marker))
}

export const writtenIn = (event: GoogleEvent, calendar: AccountCalendar): Written => ({
  content: fingerprint(event, calendar),
  guests: true,
  loose: looseContent(event, calendar),
})

const readWritten = ({ content, loose }: Record<string, unknown>): Written => ({
  content,
  guests: true,
  loose,
})

/** Google may store texts in another form than they were sent, so of these only the title's letters and digits count. */
function looseContent(event: GoogleEvent, calendar: AccountCalendar): string {
  const summary = event.summary?.normalize().replace(/[^\p{L}\p{N}]/gu, '')
  return fingerprint({ ...event, summary, description: '', location: '' }, calendar)
}

/** Whether an event hasn't changed since the marker was written. */
export const isAsMarked = (
  event: GoogleEvent,
  calendar: AccountCalendar,
  { content, loose }: Written,
): boolean => loose === looseContent(event, calendar) || content === fingerprint(event, calendar)
