import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { event, march, TODAY } from '#tests/support/calendar-page.ts'
import type { GridActions } from './grid-props.ts'
import { MonthGrid } from './MonthGrid.tsx'

test('a day of the month lists all-day events first, then by time, and those at the same time by title', () => {
  const allDay = { allDay: true, start: TODAY, end: '2026-03-13' }
  const later = { start: march(12, '11:00'), end: march(12, '12:00') }
  const rowsOf = (...entries: ReturnType<typeof event>[]) => {
    const html = renderToStaticMarkup(
      <MonthGrid
        {...{ ref: null, date: TODAY, days: [TODAY], entries, zone: 'UTC', now: `${TODAY}T08:00` }}
        {...{ selected: null, dragged: null, highlight: null, draft: null, focusedSlot: null }}
        {...{ canAdd: true, loading: false, actions: {} as GridActions }}
        lookOf={() => ({ color: '', title: '' })}
      />,
    )
    return [...html.matchAll(/<span class="cut">(.*?)</g)].map(([, title]) => title)
  }
  expect(rowsOf(event('가', later), event('나', allDay), event('가', allDay))).toEqual(['가', '나', '가'])
  expect(rowsOf(event('가', later), event('다'), event('나'))).toEqual(['나', '다', '가'])
})
