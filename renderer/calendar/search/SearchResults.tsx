import { type CSSProperties, Fragment, type KeyboardEvent, memo, type Ref, useMemo } from 'react'
import { t } from '#shared/language/translate.ts'
import type { CalendarEntry } from '#shared/records/calendar.ts'
import { Icon } from '../../ui/Icon.tsx'
import { key, startDay, wallClockOf } from '../entries/entry.ts'
import { entryName, type LookOf, monthTitle, type SourceLook } from '../entries/labels.ts'
import { onTaskLayer } from '../entries/task-entry.ts'
import { TaskBox } from '../grid/EntryBlock.tsx'
import type { CalendarModel } from '../model/calendar-model.ts'
import { hasMoreResults } from '../model/search.ts'
import { anyFailed, type CalendarState, shownEditor, zoneOf } from '../model/state.ts'
import type { PageProps } from '../page-props.ts'
import { useBatches } from '../use-batches.tsx'
import { highlightText, searchEntries, snippetOf } from './search-entries.ts'

interface SearchResultsProps extends PageProps {
  ref: Ref<HTMLDivElement>
  lookOf: LookOf
}

export function SearchResults({ ref, model, state, lookOf }: SearchResultsProps) {
  const { searchRequest: request, loading, busy } = state
  const { entries } = model
  const zone = zoneOf(state)
  const results = useMemo(
    () => (request ? searchEntries(entries, request.query, request.first, request.end, zone) : []),
    [entries, request, zone],
  )
  const { count, remaining } = useBatches(results.length, request)
  const pending = loading || model.taskLayer.isSearching
  const monthOf = (entry?: CalendarEntry) => entry && startDay(entry, zone).slice(0, 7)
  const opened = shownEditor(state)?.entry
  const selected = opened && key(opened)

  return (
    <div ref={ref} className="cal-results" aria-busy={pending}>
      <p className="sum" role="status">
        {statusText(state, pending, results.length)}
      </p>
      {request && !pending && !hasFailed(state) && results.length === 0 && (
        <div className="cal-no-results">
          <Icon name="search" className="s16" />
          <p>
            {t('calendarView.noMatchingEvents')}
            <span className="empty">{t('calendarView.tryAnotherWordOrClearYourFilters')}</span>
          </p>
        </div>
      )}
      {results.slice(0, count).map((entry, at) => (
        <Fragment key={key(entry)}>
          {monthOf(entry) !== monthOf(results[at - 1]) && <h2>{monthTitle(startDay(entry, zone))}</h2>}
          <Result
            entry={entry}
            query={request!.query}
            look={lookOf(entry.calendarId)}
            zone={zone}
            selected={key(entry) === selected}
            model={model}
          />
        </Fragment>
      ))}
      {remaining}
      {request && hasMoreResults(state) && (
        <button
          type="button"
          className="btn"
          aria-disabled={pending || busy}
          onClick={model.search.moreResults}
        >
          {t(pending ? 'common.loading' : 'calendarView.showMore')}
        </button>
      )}
    </div>
  )
}

interface ResultProps {
  entry: CalendarEntry
  query: string
  look: SourceLook
  zone: string
  selected: boolean
  model: CalendarModel
}

const Result = memo(function Result({ entry, query, look, zone, selected, model }: ResultProps) {
  const day = startDay(entry, zone)
  const times = entry.allDay ? null : wallClockOf(entry, zone)
  const snippet = snippetOf(entry.description, query)
  return (
    <div className={selected ? 'cal-result is-on' : 'cal-result'}>
      <button
        type="button"
        className="cal-result-day"
        aria-label={t('calendarView.viewDay', { day })}
        onClick={() => model.changeView('day', day)}
      >
        {day}
      </button>
      <button
        type="button"
        className="cal-hit"
        style={{ '--c': look.color } as CSSProperties}
        data-key={key(entry)}
        aria-label={entryName(entry, look, zone)}
        onClick={() => model.editor.selectEntry(entry)}
        onKeyDown={moveAlongResults}
      >
        <span>
          {onTaskLayer(entry) && <TaskBox entry={entry} className="s14" />}
          <Highlighted text={entry.title} query={query} />
        </span>
        <small>
          {times ? `${times.start.slice(11)} – ${times.end.slice(11)}` : t('common.allDay')}
          {entry.recurring && (
            <>
              {' · '}
              <Icon name="repeat" />
              {t('calendarView.repeats2')}
            </>
          )}
          {' · '}
          <i className="cal-dot" />
          {look.title}
          {entry.location && ' · '}
          <Highlighted text={entry.location} query={query} />
        </small>
        {snippet && (
          <small className="clamp2">
            <Highlighted text={snippet} query={query} />
          </small>
        )}
      </button>
    </div>
  )
})

const Highlighted = ({ text, query }: { text: string; query: string }) =>
  highlightText(text, query).map((piece, at) =>
    // biome-ignore lint/suspicious/noArrayIndexKey: the pieces have no id
    piece.marked ? <mark key={at}>{piece.text}</mark> : piece.text,
  )

/** Moves the focus between results with the arrow keys. Up from the first result focuses the search field. */
function moveAlongResults(press: KeyboardEvent<HTMLElement>): void {
  if (press.key !== 'ArrowDown' && press.key !== 'ArrowUp') return
  press.preventDefault()
  const stops = [...document.querySelectorAll<HTMLElement>('.cal-query input, .cal-hit')]
  const next = stops[stops.indexOf(press.currentTarget) + (press.key === 'ArrowDown' ? 1 : -1)]
  next?.focus({ preventScroll: true })
  next?.scrollIntoView({ block: 'nearest' })
}

const hasFailed = (state: CalendarState) => state.readError !== null || anyFailed(state)

function statusText(state: CalendarState, pending: boolean, count: number): string {
  if (!state.searchRequest) return t('calendarView.findAnEventWithAWordYouRemember')
  if (pending) return t('calendarView.searchingEvents')
  if (hasFailed(state)) return t('calendarView.someSearchResultsCouldNotBeLoaded')
  return t(hasMoreResults(state) ? 'calendarView.loadedResults' : 'calendarView.searchResults', { count })
}
