import type { CalendarEntry } from '#shared/records/calendar.ts'
import type { DayRange } from '../entries/days.ts'

const CAPACITY = 12

/** The month grids read within one browse context, so that paging between months shows them at once. */
export class MonthMemory {
  readonly context: string
  readonly #grids = new Map<string, CalendarEntry[]>()

  constructor(context = '') {
    this.context = context
  }

  get isEmpty(): boolean {
    return this.#grids.size === 0
  }

  get({ first }: DayRange): CalendarEntry[] | undefined {
    return this.#grids.get(first)
  }

  remember({ first }: DayRange, entries: CalendarEntry[]): void {
    this.#grids.delete(first)
    this.#grids.set(first, entries)
    if (this.#grids.size > CAPACITY) this.#grids.delete(this.#grids.keys().next().value!)
  }
}
