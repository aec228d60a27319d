import type { CalendarClient, LedgerEventInput } from '#main/calendar/ledger/calendar-client.ts'
import type { GooglePlanClient } from '#main/calendar/plan/google-plan-client.ts'
import { project } from '#main/calendar/plan/project.ts'
import { timeboxKey } from '#main/calendar/plan/projection-spec.ts'
import { errorMessage } from '#shared/error-message.ts'
import { SerialQueue } from '#shared/serial-queue.ts'
import type { Entry, Outbox } from './outbox.ts'

const FIRST_RETRY_MS = 1000
const LONGEST_RETRY_MS = 5 * 60_000

interface WriterClients {
  ledger: CalendarClient
  plan: GooglePlanClient
}

export interface WriterDeps {
  outbox: Outbox
  /** Null while the account has no grant. */
  clients(): WriterClients | null
}

/** Writes an account's marked events to Google, one at a time, and retries failed ones. */
export class Writer {
  readonly #deps: WriterDeps
  readonly #queue = new SerialQueue()
  #isWaiting = false
  #isStopped = false
  #timer: NodeJS.Timeout | undefined
  #retryMs = FIRST_RETRY_MS

  constructor(deps: WriterDeps) {
    this.#deps = deps
  }

  wake() {
    if (this.#isWaiting) return
    this.#isWaiting = true
    void this.#queue.run(async () => {
      this.#isWaiting = false
      if (this.#isStopped) return
      clearTimeout(this.#timer)
      await this.#sweep().catch(error => this.#failed(error))
    })
  }

  stop(): Promise<void> {
    this.#isStopped = true
    clearTimeout(this.#timer)
    return this.#queue.idle()
  }

  async #sweep() {
    const { outbox } = this.#deps
    const clients = this.#deps.clients()
    if (!outbox.isOpen || !clients) return
    for (let entry = outbox.next(); entry && !this.#isStopped; entry = outbox.next()) {
      outbox.begin(entry)
      outbox.settle(entry, await this.#write(entry, clients))
      this.#retryMs = FIRST_RETRY_MS
    }
  }

  /**
   * The first failure ends a sweep: while Google is unreachable, an upload causes one request instead of one
   * for each event.
   */
  #failed(error: unknown) {
    if (this.#isStopped) return
    if (this.#retryMs === FIRST_RETRY_MS) {
      console.error('[local cloud] a calendar write failed and will be tried again:', errorMessage(error))
    }
    this.#timer = setTimeout(() => this.wake(), this.#retryMs).unref()
    this.#retryMs = Math.min(2 * this.#retryMs, LONGEST_RETRY_MS)
  }

  /** Answers the id of the event, or null after deleting it. */
  #write(entry: Entry, { ledger, plan }: WriterClients): Promise<string | null> {
    const wanted = JSON.parse(entry.wanted!)
    if (entry.kind === 'session') return writeSession(ledger, entry, wanted)
    const key = entry.kind === 'timebox' ? timeboxKey(entry.id) : entry.id
    return project(plan, key, wanted, entry.eventId, async () => this.#deps.outbox.forgetEvent(entry))
  }
}

/** As on a device, only the changed text is sent, and an event that the user deleted stays deleted. */
async function writeSession(ledger: CalendarClient, entry: Entry, wanted: LedgerEventInput | null) {
  const calendarId = await ledger.ensureCalendar()
  const eventId = entry.eventId ?? (await ledger.findEventBySessionId(calendarId, entry.id))
  if (!wanted) {
    if (eventId) await ledger.deleteEvent(calendarId, eventId)
    return null
  }
  if (!eventId) return ledger.createEvent(calendarId, wanted)

  const written: Partial<LedgerEventInput> | null = JSON.parse(entry.written ?? 'null')
  await ledger.updateEventText(calendarId, eventId, {
    ...(wanted.title !== written?.title && { summary: wanted.title }),
    ...(wanted.description !== written?.description && { description: wanted.description }),
  })
  return eventId
}
