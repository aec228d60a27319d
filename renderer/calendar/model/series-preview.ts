import { addDays } from '#shared/dates/date-key.ts'
import type { EventInput, SeriesInfo } from '#shared/records/calendar.ts'
import { repeatPreview } from '#shared/schedule/repeat-preview.ts'
import { seriesEdit } from '#shared/schedule/series-edit.ts'
import { seriesInput } from '#shared/schedule/series-input.ts'
import { ruleDay, seriesMove } from '#shared/schedule/series-move.ts'
import { type DayRange, monthRange } from '../entries/days.ts'
import { BLANK_ENTRY, key, startDay } from '../entries/entry.ts'
import type { EditorState } from './editor-form.ts'
import { type CalendarState, currentEntries, type Write, type WritePreview, zoneOf } from './state.ts'
import { affectedEntries, changesEntireSeries, PENDING } from './write-preview.ts'

/** The preview of a series write for the displayed occurrences. Throws if the rule is invalid. */
export function seriesPreview(
  state: CalendarState,
  write: Write,
  scope: EditorState['scope'],
  series: SeriesInfo | undefined,
): WritePreview {
  const { entry, input, calendarId, requestId } = write
  const affected = entry ? affectedEntries(currentEntries(state), entry, scope) : []
  const id = requestId
  const removed = affected.map(key)
  if (!input) return { id, entry: null, item: null, series: { removed, entries: [] } }

  const entire = !!series && !!entry && changesEntireSeries(series, entry, scope)
  const target = series && entry ? seriesInput(series.master, series.repeat, entry, input, entire) : input
  const zone = target.timeZone || zoneOf(state)

  let rows: EventInput[]
  if (target.repeat === null) rows = [target]
  else if (series && entry && entire && input.repeat === undefined) {
    const move = seriesMove(series.master, series.repeat, entry, input)
    rows = affected.flatMap(occurrence => {
      const anchor = move ? move.dayOf(ruleDay(series.master, occurrence)) : ''
      return anchor === null ? [] : seriesEdit(occurrence, entry, input, move && { ...move, anchor })
    })
  } else {
    const repeating = { ...target, repeat: target.repeat ?? series?.repeat ?? null }
    const ranges = state.searching ? daysOf([...affected, target], zone) : [monthRange(state.date)]
    rows = ranges.flatMap(({ first, end }) => repeatPreview(repeating, first, end, zone))
  }

  const recurring = target.repeat !== null && (target.repeat !== undefined || entry?.recurring === true)
  const distinct = new Map(rows.map(row => [`${row.allDay} ${row.start} ${row.end}`, row]))
  const entries = [...distinct.values()].map((row, at) => ({
    ...BLANK_ENTRY,
    ...row,
    id: `${PENDING}${requestId}:${at}`,
    calendarId,
    readOnly: true,
    recurring,
  }))
  return { id, entry: null, item: null, series: { removed, entries } }
}

function daysOf(rows: EventInput[], zone: string): DayRange[] {
  const days = new Set(rows.map(row => startDay(row, zone)))
  return [...days].map(first => ({ first, end: addDays(first, 1) }))
}
