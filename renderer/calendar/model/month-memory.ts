import type { CalendarEntry } from '#shared/records/calendar.ts'
import type { DayRange } from '../entries/days.ts'
import { replaceEntry } from '../entries/entry.ts'

const CAPACITY = 12

/**
 * A cache of the months read so far. Months of the current context are shown without another read. Older ones are shown,
 * read-only, only while the month can't be read.
 */
export class MonthMemory {
  #context = ''
  readonly #grids = new Map<string, { context: string; entries: CalendarEntry[]; complete: boolean }>()

  /** Sets the context. Months read in another one are then outdated. */
  enter(context: string): void {
    this.#context = context
  }

  /** Whether no month has been read in the current context. */
  get isEmpty(): boolean {
    return ![...this.#grids.values()].some(({ context }) => context === this.#context)
  }

  get({ first }: DayRange): CalendarEntry[] | undefined {
    const grid = this.#grids.get(first)
    return grid?.complete && grid.context === this.#context ? grid.entries : undefined
  }

  lastSeen({ first }: DayRange): CalendarEntry[] | undefined {
    return this.#grids.get(first)?.entries
  }

  /** An incomplete month lacks the latest of a calendar that failed: it only stands in, too. */
  remember({ first }: DayRange, entries: CalendarEntry[], complete: boolean): void {
    this.#grids.delete(first)
    this.#grids.set(first, { context: this.#context, entries, complete })
    if (this.#grids.size > CAPACITY) this.#grids.delete(this.#grids.keys().next().value!)
  }

  /** Updates a saved event in all months, or with null removes a deleted one. Each month shows only its own days. */
  replace(id: string, entry: CalendarEntry | null): void {
    for (const grid of this.#grids.values()) grid.entries = replaceEntry(grid.entries, id, entry)
  }

  clear(): void {
    this.#grids.clear()
  }
}
