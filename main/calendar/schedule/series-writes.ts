// Changing or deleting a whole series, or "this and following", which splits it in two. See markers.ts for retries.
import { refusal } from '#shared/language/refusal.ts'
import type { CalendarEntry, EventInput, SeriesChange } from '#shared/records/calendar.ts'
import { isRecord } from '#shared/records/reading.ts'
import { DAY_MS, repeatDay, sameTiming, validCalendarDay } from '#shared/schedule/days.ts'
import { basicDay, basicTime, fromRecurrence } from '#shared/schedule/recurrence.ts'
import { repeatDays } from '#shared/schedule/repeat-days.ts'
import { hasStatus } from '../google/http.ts'
import type { GoogleEvent } from '../google/types.ts'
import type { CalendarEvents } from './calendar-events.ts'
import { checkEtag, checkIdentifier, conflict, requestId } from './checks.ts'
import { privateProperties, repeats } from './entry.ts'
import { type EventBody, sendUpdatesFor } from './event-body.ts'
import { writeEdit } from './event-writes.ts'
import { createdId, hash, recurrenceKey, timesKey } from './keys.ts'
import {
  changeMarker,
  isApplied,
  isAsMarked,
  readSplitMarker,
  type SplitMarker,
  trimMarker,
  writeSplitMarker,
  writtenIn,
} from './markers.ts'
import { seriesBody } from './series-body.ts'
import { trimmed } from './trimmed.ts'

export function checkSeriesChange(id: string, etag: string, change: SeriesChange): void {
  if (change?.scope !== 'all' && change?.scope !== 'following')
    throw refusal('chooseTheScopeOfTheRecurrenceChange')
  if (change.input !== null && !isRecord(change.input)) throw refusal('checkTheRecurrenceChanges')
  checkIdentifier(id)
  checkEtag(etag)
  requestId(change.requestId)
  checkIdentifier(change.masterId)
  checkEtag(change.masterEtag)
}

/** `id` and `etag` are those of the occurrence that was edited. Answers the changed or new master. */
export async function changeSeries(
  calendar: CalendarEvents,
  id: string,
  etag: string,
  change: SeriesChange,
): Promise<CalendarEntry | null> {
  const { scope, input } = change
  const stamp = hash([id, etag, change])

  const begun = scope === 'following' && input ? await calendar.find(createdId(change.requestId)) : null
  if (begun) {
    if (!isApplied(stamp, begun, calendar.source))
      throw conflict('theseChangesDifferFromTheOperationAlreadyStartedCheck')
    return finishSplit(calendar, begun)
  }
  const event = await calendar.find(change.masterId)
  if (!event || event.status === 'cancelled') {
    if (input) throw conflict('thisEventWasDeletedRefreshTheCalendar')
    return null
  }
  if (isApplied(stamp, event, calendar.source)) {
    if (input) await editChangedAlone(calendar, id, etag, change.masterEtag, input)
    return input && calendar.savedEntry(event)
  }

  const occurrence = await calendar.editable(id, etag)
  const entry = calendar.entry(event)
  const asSeen = occurrence.event.recurringEventId === change.masterId && event.etag === change.masterEtag
  if (!asSeen || !entry || entry.readOnly || !repeats(event)) throw conflict()
  if (input && entry.pendingSplit) throw refusal('finishThePendingChangeToThisSeriesFirst')
  const cut = occurrence.entry.originalStart
  if (!cut) throw refusal('couldNotVerifyTheOccurrenceSOriginalStartTime')
  const entire = scope === 'all' || Date.parse(cut) === Date.parse(entry.start)
  if (
    (!entire && entry.attendeesOmitted) ||
    (input?.guests !== undefined && occurrence.entry.attendeesOmitted)
  ) {
    throw refusal('theFullGuestListIsUnavailableChangeThisSeries')
  }
  // Checked for a split, too: one that can't be finished must not begin.
  const recurrence = entire ? null : trimmed(event, cut)

  const write = { calendar, master: event, stamp }
  if (!input) {
    if (entire) await calendar.delete(event, 'all')
    else await patchMaster(write, { recurrence })
    return null
  }
  const moves = entire && !sameTiming(occurrence.entry, input)
  const series = moves ? await withCancelled(calendar, event) : event
  const body = seriesBody({ event: series, entry }, occurrence, input, entire)
  if (entire) {
    const saved = calendar.savedEntry(await patchMaster(write, body))
    await editChangedAlone(calendar, id, etag, change.masterEtag, input)
    return saved
  }
  const previous = timesKey(event)
  const split = { id: entry.id, etag: entry.etag, cut, request: change.requestId, previous }
  return finishSplit(calendar, await createFollowing(write, body, split))
}

/**
 * An occurrence that was changed alone doesn't follow its series, so an edit made on it for all would miss it.
 * Other such occurrences keep what they have.
 */
async function editChangedAlone(
  calendar: CalendarEvents,
  id: string,
  etag: string,
  masterEtag: string,
  { repeat: _, ...edit }: EventInput,
): Promise<void> {
  // Occurrences that follow their series have its etag.
  if (etag === masterEtag) return
  try {
    const occurrence = await calendar.editable(id, etag)
    const { entry } = occurrence
    const { allDay, start, end, originalStart } = entry
    // A new start has moved the whole series, unless that was there already. What is left at this place is another
    // occurrence, and keeps its time.
    const hasMoved =
      edit.allDay === allDay && ![start, originalStart!].some(at => Date.parse(at) === Date.parse(edit.start))
    const input = hasMoved ? { ...edit, start, end } : edit
    const isSame = (text: 'title' | 'description' | 'location') => input[text] === entry[text]
    // A new rule, for example, changes nothing here, and needs no second mail to the guests.
    const isUnchanged = !input.guests && sameTiming(input, entry)
    if (isUnchanged && isSame('title') && isSame('description') && isSame('location')) return
    await writeEdit(calendar, occurrence, input)
  } catch (error) {
    // Its series has reset it, or an earlier attempt has changed it.
    if (!hasStatus(error, 412)) throw error
  }
}

const TWO_YEARS = 731 * DAY_MS

/**
 * Google stores a deleted occurrence by its former time. Adding it to the rule as an EXDATE keeps it deleted
 * when the series moves.
 */
async function withCancelled(calendar: CalendarEvents, master: GoogleEvent): Promise<GoogleEvent> {
  const starts = await calendar.cancelledStarts(master, new Date(Date.now() + TWO_YEARS))
  const lines = starts.map(start =>
    validCalendarDay(start)
      ? `EXDATE;VALUE=DATE:${basicDay(start)}`
      : `EXDATE:${basicTime(new Date(start))}Z`,
  )
  return { ...master, recurrence: [...(master.recurrence ?? []), ...lines] }
}

interface SeriesWrite {
  calendar: CalendarEvents
  master: GoogleEvent
  /** Identifies the request: the same for all its retries. */
  stamp: string
}

/** Tells all guests, even if the series has none: the change may reset or cancel an occurrence that has its own. */
function patchMaster({ calendar, master, stamp }: SeriesWrite, body: EventBody) {
  const orvanelCalendarChange = changeMarker(stamp, writtenIn({ ...master, ...body }, calendar.source))
  const extendedProperties = { private: { orvanelCalendarChange } }
  return calendar.patch(master, { ...body, extendedProperties }, 'all')
}

const INHERITED = [
  'attendees',
  'reminders',
  'transparency',
  'visibility',
  'colorId',
  'conferenceData',
  'attachments',
  'guestsCanInviteOthers',
  'guestsCanModify',
  'guestsCanSeeOtherGuests',
] as const satisfies (keyof GoogleEvent)[]

function createFollowing(
  { calendar, master, stamp }: SeriesWrite,
  body: EventBody,
  split: Pick<SplitMarker, 'id' | 'etag' | 'cut' | 'request' | 'previous'>,
): Promise<GoogleEvent> {
  const inherited = Object.fromEntries(INHERITED.filter(key => key in master).map(key => [key, master[key]]))
  const series: GoogleEvent = { ...inherited, ...body, id: createdId(split.request) }
  // Google makes the new event's calendar its organizer.
  const written = writtenIn({ ...series, organizer: { email: calendar.source.id } }, calendar.source)
  const extendedProperties = {
    ...master.extendedProperties,
    private: {
      ...master.extendedProperties?.private,
      orvanelCalendarRequest: split.request,
      orvanelCalendarSplit: writeSplitMarker({ ...split, ...written }),
      orvanelCalendarChange: changeMarker(stamp, written),
    },
  }
  const query = { sendUpdates: sendUpdatesFor(series), conferenceDataVersion: 1, supportsAttachments: true }
  return calendar.insert({ ...series, extendedProperties }, query)
}

/** Trims the previous series and clears the marker of the new `series`, unless that is already done. */
export async function finishSplit(
  calendar: CalendarEvents,
  series: GoogleEvent,
  seenEtag = series.etag,
): Promise<CalendarEntry> {
  const entry = calendar.entry(series)
  if (!entry || entry.readOnly) throw refusal('thisSeriesCannotBeEdited')
  const text = privateProperties(series).orvanelCalendarSplit
  if (!text) return entry
  if (entry.etag !== seenEtag) throw conflict()
  const marker = readSplitMarker(text)
  if (marker.id === entry.id || !isAsMarked(series, calendar.source, marker)) {
    throw conflict()
  }

  await trimPrevious(calendar, marker, entry.id)
  const cleared = { extendedProperties: { private: { orvanelCalendarSplit: null } } }
  return calendar.savedEntry(await calendar.patch(series, cleared, 'none'))
}

async function trimPrevious(
  calendar: CalendarEvents,
  marker: SplitMarker,
  newSeriesId: string,
): Promise<void> {
  const previous = await calendar.find(marker.id)
  const entry = previous && calendar.entry(previous)
  if (!entry || endsBefore(previous, entry, marker.cut)) return
  if (entry.readOnly || !repeats(previous)) throw refusal('thePreviousSeriesCannotBeUpdatedCheckBothSeries')

  const orvanelCalendarChange = trimMarker(marker.request, newSeriesId)
  const asSplit = marker.previous ? timesKey(previous) === marker.previous : previous.etag === marker.etag
  if (!asSplit) {
    const wasTrimmed = privateProperties(previous).orvanelCalendarChange === orvanelCalendarChange
    throw conflict(
      wasTrimmed
        ? 'thePreviousSeriesEndConditionChangedCheckBothSeries'
        : 'thePreviousSeriesChangedElsewhereCheckBothSeries',
    )
  }
  const body = {
    recurrence: trimmed(previous, marker.cut),
    extendedProperties: { private: { orvanelCalendarChange } },
  }
  await calendar.patch(previous, body, 'all')
}

/** Whether the previous series has no occurrence left from `cut` on. */
function endsBefore(series: GoogleEvent, entry: CalendarEntry, cut: string): boolean {
  if (!repeats(series)) return Date.parse(entry.start) < Date.parse(cut)
  if (entry.allDay !== validCalendarDay(cut)) return false
  const spec = fromRecurrence(series.recurrence!, entry, entry.timeZone)
  const anchor = repeatDay(entry, entry.timeZone)
  const cutDay = repeatDay({ start: cut, allDay: entry.allDay }, entry.timeZone)
  if (spec?.count) return repeatDays(spec, anchor, anchor, cutDay).length === spec.count
  return recurrenceKey(series.recurrence) === recurrenceKey(trimmed(series, cut))
}
