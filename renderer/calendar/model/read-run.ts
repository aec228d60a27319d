import type { ScheduleSearchInput, SearchBatchResult, SearchBatchTarget } from '#shared/records/calendar.ts'
import type { CalendarApi } from './calendar-model.ts'

/** A read that can be cancelled. Answers that arrive after that must be ignored. */
export class ReadRun {
  active = true
  /** Writes with a higher revision were saved after the run began, and may be missing from its answers. */
  readonly writeRevision: number
  readonly #schedule: CalendarApi['schedule']
  #batch: string | null = null
  #idle: number | null = null

  constructor(schedule: CalendarApi['schedule'], writeRevision: number) {
    this.#schedule = schedule
    this.writeRevision = writeRevision
  }

  async searchBatch(
    targets: SearchBatchTarget[],
    input: ScheduleSearchInput,
    receive: (result: SearchBatchResult) => void,
  ): Promise<void> {
    if (targets.length === 0) return
    this.#batch = crypto.randomUUID()
    try {
      await this.#schedule.searchBatch(this.#batch, targets, input, result => {
        if (this.active) receive(result)
      })
    } finally {
      this.#batch = null
    }
  }

  whenIdle(work: () => unknown): void {
    if (typeof requestIdleCallback === 'function') this.#idle = requestIdleCallback(work)
  }

  cancel(): void {
    if (!this.active) return
    this.active = false
    if (this.#idle !== null) cancelIdleCallback(this.#idle)
    // If that fails, the batch ends by itself, and its answers are ignored.
    if (this.#batch) this.#schedule.cancelSearch(this.#batch).catch(() => {})
  }
}
