import { useEffect, useLayoutEffect, useRef } from 'react'
import { useVisitScroll } from '../../navigation/navigation.ts'
import { monthRange, PIXELS_PER_MINUTE } from '../entries/days.ts'
import type { CalendarState } from '../model/state.ts'
import type { CalendarMemory } from '../model/visit-state.ts'

/** Just above 08:00, so that its label is visible. */
const MORNING = 8 * 60 * PIXELS_PER_MINUTE - 10
const ABOVE_TASK = 60

/** Sets and stores the scroll positions of the two grids. A later effect overrides the earlier ones. */
export function useGridScroll(
  { view, searching, date, reveal, arrival }: CalendarState,
  memory: CalendarMemory,
  arrived: boolean,
) {
  const timeGrid = useRef<HTMLDivElement>(null)
  const monthGrid = useRef<HTMLDivElement>(null)
  const remembered = useRef(memory.timeScroll)
  const layout = searching ? 'search' : view
  const month = monthRange(date).first

  useLayoutEffect(() => {
    const grid = timeGrid.current
    if (!grid || (layout !== 'day' && layout !== 'week')) return
    grid.scrollTop = remembered.current ?? MORNING
    remembered.current = undefined
    return onScroll(grid, top => (memory.timeScroll = top))
  }, [layout, memory])

  useLayoutEffect(() => {
    const grid = monthGrid.current
    if (!grid || layout !== 'month') return
    grid.scrollTop = memory.monthScroll?.month === month ? memory.monthScroll.top : 0
    return onScroll(grid, top => (memory.monthScroll = { month, top }))
  }, [layout, month, memory])

  // A narrow window doesn't show all seven columns, so scroll to that of the selected day.
  // biome-ignore lint/correctness/useExhaustiveDependencies: selecting the same day again scrolls to it too
  useLayoutEffect(() => {
    if (timeGrid.current) bringColumnIntoView(timeGrid.current, date)
  }, [layout, date, arrival])

  // A low window doesn't show all weeks of a month, so scroll to that of today when the user goes there.
  // biome-ignore lint/correctness/useExhaustiveDependencies: `arrival` changes with each visit to a day
  useLayoutEffect(() => {
    if (!arrival) return
    const today = monthGrid.current?.querySelector(`.cal-cell.is-today[data-day="${date}"]`)
    today?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [arrival])

  // Before the events have been read, since they don't change the heights. The user may scroll meanwhile.
  useVisitScroll(timeGrid, 'calendar.time', arrived)
  useVisitScroll(monthGrid, 'calendar.month', arrived)

  useLayoutEffect(() => {
    if (!reveal || !timeGrid.current) return
    timeGrid.current.scrollTop =
      reveal.minute === null ? MORNING : reveal.minute * PIXELS_PER_MINUTE - ABOVE_TASK
  }, [reveal])

  // A task without a time has no position, so scroll to its highlighted element, once that is rendered.
  const revealed = useRef<typeof reveal>(null)
  useEffect(() => {
    if (!reveal || reveal.minute !== null || revealed.current === reveal) return
    const marked = document.querySelector('.cal .is-focused')
    if (!marked) return
    revealed.current = reveal
    marked.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  })

  return { timeGrid, monthGrid }
}

/** Scrolls only horizontally, to keep the displayed hours. */
function bringColumnIntoView(grid: HTMLElement, day: string): void {
  const axis = grid.querySelector('.cal-axis')?.getBoundingClientRect()
  const column = grid.querySelector(`.cal-day[data-day="${day}"]`)?.getBoundingClientRect()
  if (!axis || !column) return
  const hiddenLeft = Math.max(0, axis.right - column.left)
  const hiddenRight = Math.max(0, column.right - grid.getBoundingClientRect().right)
  grid.scrollLeft += hiddenRight - hiddenLeft
}

function onScroll(grid: HTMLElement, note: (top: number) => unknown): () => void {
  const listener = () => void note(grid.scrollTop)
  grid.addEventListener('scroll', listener, { passive: true })
  return () => grid.removeEventListener('scroll', listener)
}
