import type { CalendarEntry, CalendarSource } from '#shared/records/calendar.ts'
import { dayStart } from '#shared/schedule/days.ts'
import { failureText } from '../../ui/ipc-error.ts'
import { keepSame } from '../../ui/keep-same.ts'
import { type DayRange, monthRange, shiftMonth } from '../entries/days.ts'
import { key, locked, rangeEntries } from '../entries/entry.ts'
import { accountOf } from '../entries/labels.ts'
import { searchEntries } from '../search/search-entries.ts'
import type { CalendarModel } from './calendar-model.ts'
import { chooseCalendars, type Listing, listCalendars } from './listing.ts'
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
  currentEntries,
  currentRead,
  modeOf,
  type Paging,
  readContext,
  searchInput,
  shownCalendars,
  zoneOf,
} from './state.ts'

/** What a run has read so far. */
export interface ReadResult extends Listing {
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
  #browsing = new MonthMemory()
  /** The mode and access for which the held accounts and calendars were listed. */
  #sourceContext: string | null = null

  constructor(model: CalendarModel) {
    this.#model = model
  }

  follow(): void {
    const { state } = this.#model
    if (state.accountAction || state.seriesWriting) return
    const { status, date, selected, revision, restores } = state
    const wanted = [status?.eventsAccess, monthRange(date), readContext(state), selected, revision, restores]
    if (JSON.stringify(wanted) === this.#startedFor) return
    this.#startedFor = JSON.stringify(wanted)
    this.#start()
  }

  stop(): void {
    this.#run?.cancel()
    this.#startedFor = ''
  }

  /** Cancels the running read for another operation. A read that hadn't landed yet starts again afterwards. */
  interrupt(): void {
    this.#run?.cancel()
    if (this.#model.state.loading) this.#startedFor = ''
    this.#model.set({ loading: false })
  }

  /** Cancels the active run and begins another. */
  beginRun(): ReadRun {
    this.#run?.cancel()
    this.#run = new ReadRun(this.#model.api.schedule, this.writes.revision)
    return this.#run
  }

  forgetListing(): void {
    this.#sourceContext = null
  }

  /** Nothing older than a write may be shown again, from memory or from storage. */
  invalidateBrowsing(): void {
    this.#browsing = new MonthMemory()
    clearCalendarCache()
  }

  /** Shows a stored snapshot, read-only, as far as it covers the shown month. */
  showSnapshot(snapshot: CalendarSnapshot | null): void {
    const { state } = this.#model
    const { first, end } = monthRange(state.date)
    const zone = zoneOf(state)
    if (state.searching || snapshot?.mode !== modeOf(state) || snapshot.zone !== zone) return
    if (snapshot.first >= end || snapshot.end <= first) return
    const entries = rangeEntries(snapshot.entries, first, end, zone).map(locked)
    this.#model.set({ shown: { context: readContext(state), entries, restored: true } })
  }

  /** Shows the entries that belong to the month or the search. A month is also stored as the snapshot. */
  acceptSnapshot(all: CalendarEntry[]): void {
    const { state } = this.#model
    const { searching, searchRequest, accounts, sources } = state
    const zone = zoneOf(state)
    const range = monthRange(state.date)
    const fitting = searching
      ? searchEntries(all, searchRequest?.query ?? '', searchRequest?.first, searchRequest?.end, zone)
      : rangeEntries(all, range.first, range.end, zone)
    const entries = keepSame(currentEntries(state), fitting)
    this.#model.set({ shown: { context: readContext(state), entries, restored: false } })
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
      entries: own,
    })
  }

  readEvents(calendarId: string, { first, end }: DayRange): Promise<CalendarEntry[]> {
    const zone = zoneOf(this.#model.state)
    return this.#model.api.schedule.events(calendarId, dayStart(first, zone), dayStart(end, zone))
  }

  #start(): void {
    const { state } = this.#model
    const { status, selected, revision, searching, date } = state
    const run = this.beginRun()
    const browse = [modeOf(state), zoneOf(state), status?.eventsAccess, selected, revision, run.writeRevision]
    const context = JSON.stringify(browse)
    if (searching || context !== this.#browsing.context || state.restoreRead !== state.restores) {
      this.#browsing = new MonthMemory(context)
    }

    const remembered = this.#browsing.get(monthRange(date))
    if (remembered) {
      this.acceptSnapshot(remembered)
      this.#model.set({ readError: null, loading: false })
      if (nearbyMonths(date).every(range => this.#browsing.get(range))) return
    } else {
      if (currentRead(state)?.restored !== false) this.showSnapshot(readCalendarCache())
      this.#model.set({ loading: true })
    }
    this.#load(run, remembered !== undefined)
  }

  /** With the month remembered, the run is only there to prefetch its neighbours, and reports nothing. */
  async #load(run: ReadRun, remembered: boolean): Promise<void> {
    const { state } = this.#model
    try {
      const listing = await this.#list(run)
      if (!listing) return
      const chosen = chooseCalendars(listing, shownCalendars(state, listing.sources))
      const paging = { context: readContext(state), tokens: {}, counts: {} }
      const read: ReadResult = { ...listing, chosen, entries: [], paging }
      const input = searchInput(state)

      if (input) {
        this.#model.set({ sources: read.sources })
        await this.#model.search.read(run, input, read, () => this.#publish(run, read, false))
      } else if (!state.searching && !remembered) await this.#readMonth(run, read, monthRange(state.date))
      if (!run.active) return

      if (!remembered) this.#publish(run, read, true)
      if (!state.searching && isEmpty(read.errors)) run.whenIdle(() => this.#prefetch(run, read, state.date))
    } catch (failure) {
      if (run.active && !remembered) this.#model.set({ readError: failureText(failure) })
    } finally {
      if (run.active) this.#model.set({ loading: false })
    }
  }

  /** Null when the run was cancelled meanwhile. */
  async #list(run: ReadRun): Promise<Listing | null> {
    const { state, api } = this.#model
    const context = JSON.stringify([modeOf(state), state.status?.eventsAccess])
    const recent = (state.searching || !this.#browsing.isEmpty) && context === this.#sourceContext
    if (recent && isEmpty(state.accountErrors)) {
      return { accounts: state.accounts, sources: state.sources, errors: {} }
    }
    const accounts = await api.schedule.accounts()
    if (!run.active) return null
    this.#model.set({ accounts: keepSame(state.accounts, accounts) })
    this.#model.accounts.checkStatus(accounts)
    const listing = await listCalendars(api.schedule, accounts, state.sources, () => run.active)
    return run.active ? listing : null
  }

  async #readMonth(run: ReadRun, read: ReadResult, range: DayRange): Promise<void> {
    for (const source of read.chosen) {
      if (!run.active) return
      if (accountOf(source) in read.errors) continue
      try {
        read.entries = read.entries.concat(await this.readEvents(source.id, range))
      } catch (failure) {
        read.errors[accountOf(source)] = failureText(failure)
      }
    }
    if (isEmpty(read.errors) && this.#isUpToDate(run)) this.#browsing.remember(range, read.entries)
  }

  #publish(run: ReadRun, read: ReadResult, complete: boolean): void {
    const { state } = this.#model
    const failed = new Set(
      read.sources.filter(source => accountOf(source) in read.errors).map(({ id }) => id),
    )
    const sources = read.sources.map(source =>
      failed.has(source.id) ? { ...source, writable: false } : source,
    )
    // Only now are these the held sources, which the next run may use without listing again.
    this.#sourceContext = JSON.stringify([modeOf(state), state.status?.eventsAccess])
    this.#model.set({
      sources: keepSame(state.sources, sources),
      accountErrors: { ...read.errors },
      paging: structuredClone(read.paging),
      readError: null,
      ...(complete && { restoreRead: state.restores }),
    })

    const fresh = this.writes.layOver(read.entries, run.writeRevision)
    if (complete) this.writes.confirm(run.writeRevision, failed)
    const unread = new Set(read.chosen.map(({ id }) => id).filter(id => failed.has(id)))
    const lastSeen = currentEntries(state)
      .filter(({ calendarId }) => unread.has(calendarId))
      .map(locked)

    if (!state.searching && unread.size > 0 && unread.size === read.chosen.length) {
      // Nothing was read, as when offline: the stored snapshot stays as it is and keeps its age.
      this.#model.set({ shown: { context: readContext(state), entries: lastSeen, restored: true } })
    } else {
      const working = fresh.filter(({ calendarId }) => !failed.has(calendarId))
      this.acceptSnapshot([...new Map([...working, ...lastSeen].map(entry => [key(entry), entry])).values()])
    }
  }

  async #prefetch(run: ReadRun, listed: ReadResult, date: string): Promise<void> {
    for (const range of nearbyMonths(date)) {
      if (!this.#isUpToDate(run)) return
      // A month that fails here is read, and its failure shown, when the user goes there.
      if (!this.#browsing.get(range))
        await this.#readMonth(run, { ...listed, entries: [], errors: {} }, range)
    }
  }

  #isUpToDate(run: ReadRun): boolean {
    return run.active && run.writeRevision === this.writes.revision
  }
}

const nearbyMonths = (date: string) => [-1, 0, 1].map(months => monthRange(shiftMonth(date, months)))

const isEmpty = (errors: Listing['errors']) => Object.keys(errors).length === 0
