import { dayEntries } from '../entries/day-layout.ts'
import { PIXELS_PER_MINUTE } from '../entries/days.ts'
import type { Timing } from '../entries/entry.ts'
import type { Point } from './pointer-gesture.ts'
import { viewport } from './viewport.ts'

/** The target of the drag. */
export interface Landing {
  cell: HTMLElement
  input: Timing
}

const MIN_WIDTH = 100
const COVERED = 'data-covered'

/** The card under the pointer and the outline at the target. Uses the DOM directly, so that a move renders nothing. */
export class DragOverlay {
  readonly #root = element('cal-overlay')
  readonly #guide = element('cal-guide')
  readonly #card = element('cal-carried')
  readonly #hint = document.createElement('small')
  readonly #width: number
  readonly #height: number
  /** The grabbed point, as fractions of the dragged element's size. */
  readonly #grab: Point
  #covered: Element[] = []

  constructor(title: string, color: string, source: DOMRect, pressed: Point) {
    this.#width = Math.max(MIN_WIDTH, source.width)
    this.#height = Math.min(120, Math.max(44, source.height))
    this.#grab = {
      x: (pressed.x - source.left) / Math.max(1, source.width),
      y: (pressed.y - source.top) / Math.max(1, source.height),
    }
    const name = element('cut')
    name.textContent = title
    this.#hint.role = 'status'
    this.#card.append(name, this.#hint)
    this.#card.style.minHeight = `${this.#height}px`
    if (color) this.#card.style.setProperty('--c', color)
    this.#root.append(this.#guide, this.#card)
    document.body.append(this.#root)
  }

  paint(pointer: Point, landing: Landing | null, hint: string, zone: string): void {
    const guide = landing && guideBox(landing, zone)
    const width = guide ? Math.max(MIN_WIDTH, guide.width) : this.#width
    this.#guide.hidden = !guide
    if (guide) {
      place(this.#guide, guide.left, guide.top, guide.width)
      this.#guide.style.height = `${guide.height}px`
    }
    this.#card.classList.toggle('is-invalid', !landing)
    if (hint !== this.#hint.textContent) this.#show(hint, landing)
    this.#card.style.width = `${width}px`
    // At the window's lower edge, the card stays above it, so that the hint can be read.
    const lowest = window.innerHeight - this.#card.offsetHeight
    const top = Math.min(lowest, pointer.y - this.#grab.y * this.#height)
    place(this.#card, pointer.x - this.#grab.x * width, top, width)
  }

  #show(hint: string, landing: Landing | null): void {
    // Each word in a <span>, so that lines never break inside a date.
    const words = hint
      .split(' ')
      .map(word => Object.assign(document.createElement('span'), { textContent: word }))
    this.#hint.replaceChildren(...words.flatMap((word, at) => (at > 0 ? [' ', word] : [word])))
    this.#cover(landing ? coveredCells(landing) : [])
  }

  remove(): void {
    this.#cover([])
    this.#root.remove()
  }

  #cover(cells: Element[]): void {
    for (const cell of this.#covered) if (!cells.includes(cell)) cell.removeAttribute(COVERED)
    for (const cell of cells) cell.toggleAttribute(COVERED, true)
    this.#covered = cells
  }
}

function guideBox({ cell, input }: Landing, zone: string) {
  const box = cell.getBoundingClientRect()
  const { drop, day } = cell.dataset
  const [segment] = drop === 'column' ? dayEntries([input], day!, zone) : []
  // All-day cells are in the fixed head, above the scrolling part.
  const visible = (drop !== 'all-day' && viewport()) || box
  const top = Math.max(visible.top, segment ? box.top + segment.top * PIXELS_PER_MINUTE : box.top)
  const bottom = Math.min(visible.bottom, segment ? box.top + segment.bottom * PIXELS_PER_MINUTE : box.bottom)
  return { left: box.left + 2, width: box.width - 4, top, height: Math.max(0, bottom - top) }
}

function coveredCells({ cell, input }: Landing): Element[] {
  if (!input.allDay) return [cell]
  const cells = document.querySelectorAll<HTMLElement>('[data-drop=all-day], [data-drop=month]')
  return [...cells].filter(({ dataset }) => dataset.day! >= input.start && dataset.day! < input.end)
}

function place({ style }: HTMLElement, x: number, y: number, width: number): void {
  style.transform = `translate(${Math.round(x)}px, ${Math.round(y)}px)`
  style.width = `${width}px`
}

function element(className: string): HTMLElement {
  return Object.assign(document.createElement('div'), { className })
}
