import type { GoogleHttp } from '#main/calendar/google/http.ts'
import type { CalendarClient, LedgerEventInput } from '#main/calendar/ledger/calendar-client.ts'
import type { GooglePlanClient } from '#main/calendar/plan/google-plan-client.ts'
import { project } from '#main/calendar/plan/project.ts'
import { timeboxKey } from '#main/calendar/plan/projection-spec.ts'
import { errorMessage } from '#shared/error-message.ts'
import { SerialQueue } from '#shared/serial-queue.ts'
import type { ServerClock } from '../cloud/server-clock.ts'
import { audit } from './audit.ts'
import type { Entry, Outbox } from './outbox.ts'
import type { Settings } from './settings.ts'

const FIRST_RETRY_MS = 1000
const LONGEST_RETRY_MS = 5 * 60_000

/**
 * The waits before the audits that follow the first one. A device that was writing during the move continues
 * until it has finished, and may overwrite or delete the server's events.
 */
const AUDIT_WAITS_MS = [1, 5, 60].map(minutes => minutes * 60_000)

export interface WriterClients {
  ledger: CalendarClient
  plan: GooglePlanClient
  http: GoogleHttp
  timeZone: string
}

export interface WriterDeps {
  outbox: Outbox
  settings: Settings
  clock: ServerClock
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
      const wait = await this.#sweep().catch(error => this.#failed(error))
      if (wait !== undefined && !this.#isStopped) this.#timer = setTimeout(() => this.wake(), wait).unref()
    })
  }

  stop(): Promise<void> {
    this.#isStopped = true
    clearTimeout(this.#timer)
    return this.#queue.idle()
  }

  /** Answers the time until the next audit, if there is another one. */
  async #sweep(): Promise<number | undefined> {
    const { outbox, clock } = this.#deps
    if (!outbox.isOpen) return undefined
    outbox.collect()
    const clients = this.#deps.clients()
    if (!clients) return undefined

    const auditAt = await this.#auditIfDue(clients)
    for (let entry = outbox.next(); entry && !this.#isStopped; entry = outbox.next()) {
      outbox.begin(entry)
      outbox.settle(entry, await this.#write(entry, clients))
      this.#retryMs = FIRST_RETRY_MS
    }
    return auditAt === null ? undefined : Math.max(0, auditAt - clock.now())
  }

  /**
   * The first failure ends a sweep: while Google is unreachable, an upload causes one request instead of one
   * for each event.
   */
  #failed(error: unknown): number {
    const wait = this.#retryMs
    if (wait === FIRST_RETRY_MS && !this.#isStopped) {
      console.error('[local cloud] a calendar write failed and will be tried again:', errorMessage(error))
    }
    this.#retryMs = Math.min(2 * wait, LONGEST_RETRY_MS)
    return wait
  }

  async #auditIfDue(clients: WriterClients): Promise<number | null> {
    const { outbox, settings, clock } = this.#deps
    const audits: { done: number; nextAt: number | null } = JSON.parse(
      settings.read('audits') ?? '{"done":0,"nextAt":0}',
    )
    if (audits.nextAt === null || audits.nextAt > clock.now()) return audits.nextAt
    await audit(outbox, clients)
    const wait = AUDIT_WAITS_MS[audits.done]
    const nextAt = wait === undefined ? null : clock.now() + wait
    settings.write('audits', JSON.stringify({ done: audits.done + 1, nextAt }))
    if (nextAt === null) outbox.forgetFormers()
    return nextAt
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
