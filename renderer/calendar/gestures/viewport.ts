import { PIXELS_PER_MINUTE } from '../entries/days.ts'
import { type DropPlace, edgeStep } from './placement.ts'

/** The grid's scrolling element, and the edges of its visible part below the fixed head. */
export function viewport(): {
  element: Element
  top: number
  bottom: number
  left: number
  right: number
} | null {
  const element = document.querySelector('[data-viewport]')
  const head = element?.querySelector('[data-viewport-head]')
  if (!element || !head) return null
  const { left, right, bottom } = element.getBoundingClientRect()
  return { element, left, right, bottom, top: head.getBoundingClientRect().bottom }
}

/** Scrolls the grid while the pointer is near its top or bottom edge. Returns the scroll position. */
export function edgeScroll(x: number, y: number, elapsed: number): number {
  const area = viewport()
  if (!area) return 0
  const step = x < area.left || x > area.right ? 0 : edgeStep(y, area.top, area.bottom, elapsed)
  if (step !== 0) area.element.scrollTop += step
  return area.element.scrollTop
}

/** The day column, all-day cell or month cell around an element. */
export const dropCell = (element: Element | null): HTMLElement | null =>
  element?.closest<HTMLElement>('[data-drop]') ?? null

export const minuteIn = (column: Element, y: number): number =>
  (y - column.getBoundingClientRect().top) / PIXELS_PER_MINUTE

export function placeIn(cell: HTMLElement, y: number): DropPlace {
  const { drop: kind, day } = cell.dataset as { drop: DropPlace['kind']; day: string }
  return kind === 'column' ? { kind, day, minute: minuteIn(cell, y) } : { kind, day }
}
