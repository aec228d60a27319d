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
 * A cache of the months read so far. Months of the current context are shown without another read. Older ones are shown
 * only until the month has been read again.
 */
export class MonthMemory {
  #context = ''
  readonly #months = new Map<string, Month & { context: string; complete: boolean }>()

  /** Sets the context. Months read in another one are then outdated. */
  enter(context: string): void {
    this.#context = context
  }

  /** Whether no month has been read in the current context. */
  get isEmpty(): boolean {
    return ![...this.#months.values()].some(({ context }) => context === this.#context)
  }

  get(range: DayRange): Month | undefined {
    const grid = this.#months.get(range.first)
    return grid?.complete && this.isRead(range) ? grid : undefined
  }

  /** Whether the month was read in the current context, even if a calendar failed. */
  isRead({ first }: DayRange): boolean {
    return this.#months.get(first)?.context === this.#context
  }

  lastSeen({ first }: DayRange): Month | undefined {
    return this.#months.get(first)
  }

  /** In an incomplete month, a calendar has failed: it is read again, but only when the user opens it. */
  remember({ first }: DayRange, month: Month, complete: boolean): void {
    this.#months.delete(first)
    this.#months.set(first, { ...month, context: this.#context, complete })
    if (this.#months.size > CAPACITY) this.#months.delete(this.#months.keys().next().value!)
  }

  /** Updates a saved event in all months, or with null removes a deleted one. Each month shows only its own days. */
  replace(id: string, entry: CalendarEntry | null): void {
    for (const grid of this.#months.values()) grid.entries = replaceEntry(grid.entries, id, entry)
  }

  clear(): void {
    this.#months.clear()
  }
}
