import type { CalendarEntry } from '#shared/records/calendar.ts'
import type { DayRange } from '../entries/days.ts'
import { replaceEntry } from '../entries/entry.ts'

const CAPACITY = 12

export interface Month {
  entries: CalendarEntry[]
  /** The calendars whose events it includes. */
  calendars: string[]
}

/**
 * A cache of the months read so far. Months of the current context are shown without another read. Older ones are shown,
 * read-only, only while the month can't be read.
 */
export class MonthMemory {
  #context = ''
  readonly #grids = new Map<string, Month & { context: string; complete: boolean }>()

  /** Sets the context. Months read in another one are then outdated. */
  enter(context: string): void {
    this.#context = context
  }

  /** Whether no month has been read in the current context. */
  get isEmpty(): boolean {
    return ![...this.#grids.values()].some(({ context }) => context === this.#context)
  }

  get(range: DayRange): Month | undefined {
    const grid = this.#grids.get(range.first)
    return grid?.complete && this.isRead(range) ? grid : undefined
  }

  /** Whether the month was read in the current context, even if a calendar failed. */
  isRead({ first }: DayRange): boolean {
    return this.#grids.get(first)?.context === this.#context
  }

  lastSeen({ first }: DayRange): Month | undefined {
    return this.#grids.get(first)
  }

  /** In an incomplete month, a calendar has failed: it is read again, but only when the user opens it. */
  remember({ first }: DayRange, month: Month, complete: boolean): void {
    this.#grids.delete(first)
    this.#grids.set(first, { ...month, context: this.#context, complete })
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
