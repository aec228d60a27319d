import { addDays } from '#shared/dates/date-key.ts'
import type { CalendarEntry, CalendarSource, ScheduleAccount } from '#shared/records/calendar.ts'
import { dayStart } from '#shared/schedule/days.ts'
import { failureText } from '../../ui/ipc-error.ts'
import { keepSame } from '../../ui/keep-same.ts'
import { type DayRange, monthRange, shiftMonth } from '../entries/days.ts'
import { key, locked, rangeEntries, replaceEntry } from '../entries/entry.ts'
import { accountOf, withShownTitle } from '../entries/labels.ts'
import { searchEntries } from '../search/search-entries.ts'
import type { CalendarModel } from './calendar-model.ts'
import { chooseCalendars, googleCalendarOf, type Listing, listCalendars } from './listing.ts'
import { LocalWrites } from './local-writes.ts'
import { MonthMemory } from './month-memory.ts'
import { ReadRun } from './read-run.ts'
import {
  type CalendarSnapshot,
  clearCalendarCache,
  readCalendarCache,
  saveCalendarCache,
} from './snapshot.ts'
import {
  anyFailed,
  calendarFailed,
  covers,
  currentEntries,
  currentRead,
  hasEventsAccess,
  knownCalendars,
  modeOf,
  type Paging,
  readContext,
  searchInput,
  shownCalendars,
  sourceOf,
  zoneOf,
} from './state.ts'
import { withoutUnlisted } from './visit-state.ts'

/** The result of a run so far. */
export interface ReadResult extends Listing {
  /** The errors of single calendars, if their account can be read. */
  calendarErrors: Record<string, string>
  /** The calendars that the user has chosen to show. */
  ticked: string[]
  /** Those to read: of a calendar in several accounts, only one. */
  chosen: CalendarSource[]
  entries: CalendarEntry[]
  paging: Paging
}

/** Reads the events of the shown month, or of a search. One run is active at a time; a new one cancels it. */
export class EventReader {
  readonly writes = new LocalWrites()
  readonly #model: CalendarModel
  #run: ReadRun | null = null
  #startedFor = ''
  readonly #months = new MonthMemory()
  /** The mode and access for which the current accounts and calendars were listed. */
  #sourceContext: string | null = null

  constructor(model: CalendarModel) {
    this.#model = model
  }

  follow(): void {
    const { state } = this.#model
    if (state.accountAction || state.seriesWriting) return
    const { status, date, selected, revision, restoredVisits } = state
    const wanted = [
      status?.eventsAccess,
      monthRange(date),
      readContext(state),
      selected,
      revision,
      restoredVisits,
    ]
    if (JSON.stringify(wanted) === this.#startedFor) return
    this.#startedFor = JSON.stringify(wanted)
    this.#start()
  }

  stop(): void {
    this.#run?.cancel()
    this.#startedFor = ''
  }

  /** Cancels the running read for another operation. If it wasn't complete, it starts again afterwards. */
  interrupt(): void {
    this.#run?.cancel()
    if (this.#model.state.loading) this.#startedFor = ''
    this.#model.set({ loading: false })
  }

  /** Cancels the active run and starts another one. */
  beginRun(): ReadRun {
    this.#run?.cancel()
    this.#run = new ReadRun(this.#model.api.schedule, this.writes.revision)
    return this.#run
  }

  forgetListing(): void {
    this.#sourceContext = null
  }

  /** Deletes the remembered and stored months, since they are older than a write. */
  invalidateBrowsing(): void {
    this.#months.clear()
    clearCalendarCache()
  }

  /** Shows a saved event, or with null removes a deleted one. Also updates the remembered and stored months. */
  applyEntry(id: string, entry: CalendarEntry | null): void {
    const { state } = this.#model
    const saved = entry ?? currentEntries(state).find(other => key(other) === id)
    if (saved) this.retryFailed(saved.calendarId)
    this.writes.record([[id, entry]])
    this.#months.replace(id, entry)
    for (const stored of readCalendarCache()) {
      saveCalendarCache({ ...stored, entries: replaceEntry(stored.entries, id, entry) })
    }
    this.acceptSnapshot(replaceEntry(currentEntries(state), id, entry))
  }

  /** Reads everything again if this calendar had failed. Called after a save, which shows that it can be reached. */
  retryFailed(calendarId: string): void {
    const { state } = this.#model
    if (state.readError || calendarFailed(state, calendarId))
      this.#model.set({ revision: state.revision + 1 })
  }

  /**
   * Shows the last known entries of the month until it has been read. They can be changed at once: a write sends their
   * etag, so it is refused if they are outdated.
   */
  showLastSeen(): void {
    const { state } = this.#model
    const month = monthRange(state.date)
    const shown = currentRead(state)
    if (state.searching || (shown && covers(shown, month))) return
    const remembered = this.#months.lastSeen(month)
    const stored = remembered ? [{ ...month, ...remembered }] : this.#storedSnapshots()
    const whole = stored.find(({ first, end }) => first <= month.first && month.end <= end)
    const best = whole ?? (shown ? undefined : stored[0])
    if (!best) return
    // Without calendars that were removed since, as when another device disconnected their account.
    const held = best.entries.filter(({ calendarId }) => sourceOf(state.sources, calendarId))
    const entries = rangeEntries(held, month.first, month.end, zoneOf(state))
    const days = { first: best.first, end: best.end }
    const calendars = best.calendars ?? state.sources.map(({ id }) => id)
    this.#model.set({ shown: { context: readContext(state), entries, days, calendars, restored: true } })
  }

  /**
   * Shows the entries that belong to the month or the search. A month is also stored as a snapshot. `read` names the
   * calendars that it includes, by default those known before.
   */
  acceptSnapshot(all: CalendarEntry[], read?: string[]): void {
    const { state } = this.#model
    const { searching, searchRequest, accounts, sources } = state
    const zone = zoneOf(state)
    const range = monthRange(state.date)
    const calendars = read ?? knownCalendars(state, range)
    const fitting = searching
      ? searchEntries(all, searchRequest?.query ?? '', searchRequest?.first, searchRequest?.end, zone)
      : rangeEntries(all, range.first, range.end, zone)
    const entries = keepSame(currentEntries(state), fitting.map(withShownTitle))
    this.#model.set({
      shown: { context: readContext(state), entries, days: range, calendars, restored: false },
    })
    this.#model.editor.takeFresh(entries)
    if (searching) return
    const own = entries.filter(({ itemId }) => !itemId)
    saveCalendarCache({
      mode: modeOf(state),
      ...range,
      zone,
      savedAt: Date.now(),
      accounts,
      sources,
      calendars,
      entries: own,
    })
  }

  readEvents(calendarId: string, { first, end }: DayRange): Promise<CalendarEntry[]> {
    const zone = zoneOf(this.#model.state)
    return this.#model.api.schedule.events(calendarId, dayStart(first, zone), dayStart(end, zone))
  }

  #start(): void {
    const { state } = this.#model
    const { status, selected, revision, restoredVisits, searching, date } = state
    const run = this.beginRun()
    const place = [modeOf(state), zoneOf(state), status?.eventsAccess, selected, searching]
    this.#months.enter(JSON.stringify([...place, revision, restoredVisits, run.writeRevision]))

    const remembered = searching ? undefined : this.#months.get(monthRange(date))
    if (remembered) {
      this.acceptSnapshot(remembered.entries, remembered.calendars)
      this.#model.set({ readError: null, loading: false })
      if (nearbyMonths(date).every(range => this.#months.isRead(range))) return
    } else {
      this.showLastSeen()
      this.#model.set({ loading: true })
    }
    this.#load(run, remembered !== undefined)
  }

  /** Reads the events. If the month is `remembered`, only prefetches the neighbouring months, and shows no errors. */
  async #load(run: ReadRun, remembered: boolean): Promise<void> {
    const { state } = this.#model
    try {
      const listing = await this.#list(run)
      if (!listing) return
      if (isEmpty(listing.errors) && hasEventsAccess(listing.accounts)) {
        this.#model.set({ selected: withoutUnlisted(this.#model.state.selected, listing.sources) })
      }
      const ticked = shownCalendars(state, listing.sources)
      const chosen = chooseCalendars(listing, ticked)
      const paging = { context: readContext(state), tokens: {}, counts: {} }
      const read: ReadResult = { ...listing, calendarErrors: {}, ticked, chosen, entries: [], paging }
      const input = searchInput(state)

      // At the first visit, a new event can't be saved before its calendar is known.
      if (input || state.sources.length === 0) this.#model.set({ sources: read.sources })
      if (input) {
        await this.#model.search.read(run, input, read, () => this.#publish(run, read, false))
      } else if (!state.searching && !remembered) await this.#readMonth(run, read, monthRange(state.date))
      if (!run.active) return

      if (!remembered) this.#publish(run, read, true)
      // By a failed read, the main process may have learned that a consent was revoked.
      if (!isEmpty(read.errors)) this.#readAccounts(run).catch(() => null)
      if (!state.searching && isEmpty(read.errors)) run.whenIdle(() => this.#prefetch(run, read, state.date))
    } catch (failure) {
      if (run.active && !remembered) this.#model.set({ readError: failureText(failure) })
    } finally {
      if (run.active) this.#model.set({ loading: false })
    }
  }

  /** Lists accounts and calendars. Null if the run was cancelled meanwhile. */
  async #list(run: ReadRun): Promise<Listing | null> {
    const { state, api } = this.#model
    const context = JSON.stringify([modeOf(state), state.status?.eventsAccess])
    const recent = (state.searching || !this.#months.isEmpty) && context === this.#sourceContext
    // After a failure, the held calendars are marked as read-only.
    if (recent && !anyFailed(state)) {
      return { accounts: state.accounts, sources: state.sources, errors: {} }
    }
    const accounts = await this.#readAccounts(run)
    if (!accounts) return null
    const listing = await listCalendars(api.schedule, accounts, state.sources, () => run.active)
    return run.active ? listing : null
  }

  /** Null if the run was cancelled meanwhile. */
  async #readAccounts(run: ReadRun): Promise<ScheduleAccount[] | null> {
    const accounts = await this.#model.api.schedule.accounts()
    if (!run.active) return null
    this.#model.set({ accounts: keepSame(this.#model.state.accounts, accounts) })
    this.#model.accounts.checkStatus(accounts)
    return accounts
  }

  async #readMonth(run: ReadRun, read: ReadResult, range: DayRange): Promise<void> {
    const answered = new Set<string>()
    for (const source of read.chosen) {
      if (!run.active) return
      const account = accountOf(source)
      if (account in read.errors) continue
      try {
        read.entries = read.entries.concat(await this.readEvents(source.id, range))
        answered.add(account)
      } catch (failure) {
        if (answered.has(account) || (await this.accountAnswers(read, source))) {
          answered.add(account)
          read.calendarErrors[source.id] = failureText(failure)
        } else read.errors[account] = failureText(failure)
      }
    }
    if (!isEmpty(read.errors) || !this.#isUpToDate(run)) return
    const before = this.#months.lastSeen(range)?.entries ?? currentEntries(this.#model.state)
    const unread = before.filter(({ calendarId }) => calendarId in read.calendarErrors)
    const month = { entries: [...read.entries, ...unread], calendars: read.ticked }
    this.#months.remember(range, month, isEmpty(read.calendarErrors))
  }

  /** Whether another calendar of the account can be read. Then only `source` has failed, not the whole account. */
  async accountAnswers({ sources }: Listing, source: CalendarSource): Promise<boolean> {
    const others = sources.filter(other => other !== source && accountOf(other) === accountOf(source))
    const other = others.find(({ primary }) => primary) ?? others[0]
    if (!other) return false
    const { date } = this.#model.state
    return this.readEvents(other.id, { first: date, end: addDays(date, 1) }).then(
      () => true,
      () => false,
    )
  }

  #publish(run: ReadRun, read: ReadResult, complete: boolean): void {
    const { state } = this.#model
    const hasFailed = (source: CalendarSource) =>
      source.id in read.calendarErrors || accountOf(source) in read.errors
    const failed = new Set(read.sources.filter(hasFailed).map(({ id }) => id))
    const sources = read.sources.map(source =>
      failed.has(source.id) ? { ...source, writable: false } : source,
    )
    // From now on, the next run may use these calendars without listing them again.
    this.#sourceContext = JSON.stringify([modeOf(state), state.status?.eventsAccess])
    this.#model.set({
      sources: keepSame(state.sources, sources),
      accountErrors: { ...read.errors },
      calendarErrors: Object.fromEntries(
        read.sources.flatMap(source => {
          const reason = accountOf(source) in read.errors ? undefined : read.calendarErrors[source.id]
          return reason ? [[source.id, reason]] : []
        }),
      ),
      paging: structuredClone(read.paging),
      readError: null,
      ...(complete && { lastVisitRead: state.restoredVisits }),
    })

    const fresh = this.writes.layOver(read.entries, run.writeRevision)
    if (complete) this.writes.confirm(run.writeRevision, failed)
    const answered = new Set(read.chosen.filter(({ id }) => !failed.has(id)).map(googleCalendarOf))
    // Failed calendars keep their events, unless another account has answered for them. Hidden ones do as well: the
    // user may show them again before they can be read.
    const kept = new Set(
      read.sources
        .filter(source => failed.has(source.id) && !answered.has(googleCalendarOf(source)))
        .map(({ id }) => id),
    )
    const lastSeen = currentEntries(state)
      .filter(({ calendarId }) => kept.has(calendarId))
      .map(locked)

    if (!state.searching && read.chosen.length > 0 && answered.size === 0) {
      // All reads failed, as when offline. Don't store a snapshot, so that the old one keeps its age.
      const before = currentRead(state)
      const days = before?.days ?? { first: state.date, end: state.date }
      const calendars = before?.calendars.filter(id => kept.has(id)) ?? []
      this.#model.set({
        shown: { context: readContext(state), entries: lastSeen, days, calendars, restored: true },
      })
    } else {
      const working = fresh.filter(({ calendarId }) => !failed.has(calendarId))
      const entries = [...new Map([...working, ...lastSeen].map(entry => [key(entry), entry])).values()]
      // A single calendar that fails has its own message, and must not make every month look unread.
      const current = read.ticked.filter(id => !kept.has(id) || id in read.calendarErrors)
      const before = knownCalendars(state, monthRange(state.date)).filter(id => kept.has(id))
      this.acceptSnapshot(entries, [...new Set([...current, ...before])])
    }
  }

  async #prefetch(run: ReadRun, listed: ReadResult, date: string): Promise<void> {
    for (const range of nearbyMonths(date)) {
      if (!this.#isUpToDate(run)) return
      // Errors are ignored here. The month is read again, and its error shown, when the user opens it.
      if (this.#months.isRead(range)) continue
      await this.#readMonth(run, { ...listed, entries: [], errors: {}, calendarErrors: {} }, range)
    }
  }

  /** The stored snapshots that include a part of the month, newest first. */
  #storedSnapshots(): CalendarSnapshot[] {
    const { state } = this.#model
    const { first, end } = monthRange(state.date)
    return readCalendarCache().filter(
      stored => stored.mode === modeOf(state) && stored.first < end && first < stored.end,
    )
  }

  #isUpToDate(run: ReadRun): boolean {
    return run.active && run.writeRevision === this.writes.revision
  }
}

const nearbyMonths = (date: string) => [-1, 0, 1].map(months => monthRange(shiftMonth(date, months)))

const isEmpty = (errors: Listing['errors']) => Object.keys(errors).length === 0
