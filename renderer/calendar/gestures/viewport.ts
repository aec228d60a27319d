import { PIXELS_PER_MINUTE } from '../entries/days.ts'
import type { Area, DropPlace, EdgeWait } from './placement.ts'
import type { Point } from './pointer-gesture.ts'

/** The grid's scrolling element, and the edges of its visible part below the fixed head. */
export function viewport(): (Area & { element: Element }) | null {
  const element = document.querySelector('[data-viewport]')
  const head = element?.querySelector('[data-viewport-head]')
  if (!element || !head) return null
  const { left, right, bottom } = element.getBoundingClientRect()
  return { element, left, right, bottom, top: head.getBoundingClientRect().bottom }
}

/** Scrolls the grid while the pointer waits at its top or bottom edge. Returns the scroll position. */
export function edgeScroll(wait: EdgeWait, pointer: Point, elapsed: number): number {
  const area = viewport()
  if (!area) return 0
  const step = wait.step(pointer, area, elapsed)
  if (step !== 0) area.element.scrollTop += step
  return area.element.scrollTop
}

/** The day column, all-day cell or month cell around an element. */
export const dropCell = (element: Element | null): HTMLElement | null =>
  element?.closest<HTMLElement>('[data-drop]') ?? null

/** The minute at `y`, or for a `y` outside the visible part of the column, at the nearest edge of that part. */
export function minuteIn(column: Element, y: number): number {
  const box = column.getBoundingClientRect()
  const { top, bottom } = viewport() ?? box
  const visible = Math.min(bottom, box.bottom, Math.max(top, box.top, y))
  return (visible - box.top) / PIXELS_PER_MINUTE
}

export function placeIn(cell: HTMLElement, y: number): DropPlace {
  const { drop: kind, day } = cell.dataset as { drop: DropPlace['kind']; day: string }
  return kind === 'column' ? { kind, day, minute: minuteIn(cell, y) } : { kind, day }
}
