import type { CalendarEntry } from '#shared/records/calendar.ts'
import type { DayRange } from '../entries/days.ts'
import { replaceEntry } from '../entries/entry.ts'

const CAPACITY = 12

/**
 * The month grids read so far. Those of the present browse context are shown at once when the user pages between
 * months; older ones only stand in, read-only, while a month can't be read.
 */
export class MonthMemory {
  #context = ''
  readonly #grids = new Map<string, { context: string; entries: CalendarEntry[] }>()

  /** From now on, only what is read in this context counts as current. */
  enter(context: string): void {
    this.#context = context
  }

  /** Nothing has been read in the present context. */
  get isEmpty(): boolean {
    return ![...this.#grids.values()].some(({ context }) => context === this.#context)
  }

  get({ first }: DayRange): CalendarEntry[] | undefined {
    const grid = this.#grids.get(first)
    return grid?.context === this.#context ? grid.entries : undefined
  }

  lastSeen({ first }: DayRange): CalendarEntry[] | undefined {
    return this.#grids.get(first)?.entries
  }

  remember({ first }: DayRange, entries: CalendarEntry[]): void {
    this.#grids.delete(first)
    this.#grids.set(first, { context: this.#context, entries })
    if (this.#grids.size > CAPACITY) this.#grids.delete(this.#grids.keys().next().value!)
  }

  /** Follows a saved event, or with null a deleted one. Each grid shows only what lies in its days. */
  replace(id: string, entry: CalendarEntry | null): void {
    for (const grid of this.#grids.values()) grid.entries = replaceEntry(grid.entries, id, entry)
  }

  clear(): void {
    this.#grids.clear()
  }
}
