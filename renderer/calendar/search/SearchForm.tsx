import { useEffect, useRef } from 'react'
import { t } from '#shared/language/translate.ts'
import { classes } from '../../ui/classes.ts'
import { isFocusLost } from '../../ui/focus.ts'
import { Icon } from '../../ui/Icon.tsx'
import { MomentField } from '../../ui/MomentField.tsx'
import { sourceName } from '../entries/labels.ts'
import { MAX_QUERY_LENGTH } from '../model/search.ts'
import { type CalendarState, shownCalendars } from '../model/state.ts'
import type { PageProps } from '../page-props.ts'
import { SourceTick } from '../sidebar/SourceTick.tsx'
import './search.css'

export function SearchForm({ model, state }: PageProps) {
  const { searchText, searchStart, searchEnd, searchFilter, searchCalendars, busy, editor } = state
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => {
    field.current?.focus()
    field.current?.select()
    return () => {
      if (isFocusLost()) document.querySelector<HTMLElement>('[data-search-toggle]')?.focus()
    }
  }, [])

  const hasDates = Boolean(searchStart || searchEnd)
  const locked = busy || editor?.dirty === true
  const filterProps = (filter: CalendarState['searchFilter'], active: boolean) => ({
    className: `btn bare ${classes({ 'is-active': active })}`,
    'aria-expanded': searchFilter === filter,
    onClick: () => model.set({ searchFilter: searchFilter === filter ? null : filter }),
  })

  return (
    <search className="cal-search">
      <form
        onSubmit={submit => {
          submit.preventDefault()
          model.search.submit()
        }}
      >
        <label className="cal-query">
          <Icon name="search" className="s16" />
          <span className="hide">{t('calendarView.eventSearchQuery')}</span>
          <input
            ref={field}
            type="search"
            className="field"
            placeholder={t('calendarView.searchTitleNotesOrLocation')}
            maxLength={MAX_QUERY_LENGTH}
            required
            value={searchText}
            onChange={({ target }) => model.set({ searchText: target.value })}
            onCompositionStart={() => model.set({ composing: true })}
            onCompositionEnd={() => model.set({ composing: false })}
            onKeyDown={press => {
              const first = document.querySelector<HTMLElement>('.cal-hit')
              if (press.key !== 'ArrowDown' || press.nativeEvent.isComposing || !first) return
              press.preventDefault()
              first.focus()
            }}
          />
        </label>
        <button type="submit" className="btn l" disabled={busy}>
          {t('calendarView.search')}
        </button>
      </form>

      <div className="cal-filters">
        <button type="button" aria-label={t('calendarView.searchDates')} {...filterProps('dates', hasDates)}>
          <Icon name="calendar" />
          {hasDates ? `${searchStart || '…'} – ${searchEnd || '…'}` : t('calendarView.allDates')}
          <Icon name="down" className="s14" />
        </button>
        <button
          type="button"
          aria-label={t('calendarView.searchCalendars')}
          {...filterProps('calendars', searchCalendars !== null)}
        >
          <Icon name="list" />
          {searchCalendars
            ? t('calendarView.calendars', { count: searchCalendars.length })
            : t('calendarView.selectedCalendars')}
          <Icon name="down" className="s14" />
        </button>
        {(hasDates || searchCalendars) && (
          <button
            type="button"
            className="link"
            disabled={locked}
            onClick={() => {
              model.set({ searchStart: '', searchEnd: '', searchCalendars: null, searchFilter: null })
              field.current?.focus()
            }}
          >
            {t('calendarView.resetFilters')}
          </button>
        )}
        <p className="sum">{t('calendarView.includesDatedOrvanelTasks')}</p>
      </div>
      {searchFilter === 'dates' && <DateFilter model={model} state={state} locked={locked} />}
      {searchFilter === 'calendars' && <CalendarFilter model={model} state={state} locked={locked} />}
    </search>
  )
}

type FilterProps = PageProps & { locked: boolean }

function DateFilter({ model, state, locked }: FilterProps) {
  const dateField = (name: 'searchStart' | 'searchEnd', label: 'common.startDate' | 'common.endDate') => (
    <span>
      <label htmlFor={name}>{t(label)}</label>
      <MomentField
        id={name}
        kind="date"
        isFilter
        aria-label={t(`calendarView.${name}Date`)}
        disabled={locked}
        value={state[name]}
        onChange={day => model.set({ [name]: day })}
      />
    </span>
  )
  return (
    <div className="cal-filter">
      {dateField('searchStart', 'common.startDate')}–{dateField('searchEnd', 'common.endDate')}
      <p className="sum">{t('calendarView.eitherDateCanBeLeftEmpty')}</p>
    </div>
  )
}

function CalendarFilter({ model, state, locked }: FilterProps) {
  const shown = shownCalendars(state)
  return (
    <div className="cal-filter">
      {state.sources.map(source => (
        <SourceTick
          key={source.id}
          label={sourceName(source, state.accounts)}
          color={source.color}
          checked={shown.includes(source.id)}
          disabled={locked}
          onChange={checked =>
            model.leaveFor(() => {
              model.editor.dismiss()
              model.showCalendar(source.id, checked)
            })
          }
        />
      ))}
    </div>
  )
}
