import { addDays } from '#shared/dates/date-key.ts'
import { t } from '#shared/language/translate.ts'
import type { ScheduleSearchInput, SearchBatchTarget, SearchPage } from '#shared/records/calendar.ts'
import { failureText } from '../../ui/ipc-error.ts'
import { isTyping } from '../../ui/typed-fields.ts'
import { isUsableDay } from '../../view/days.ts'
import { key } from '../entries/entry.ts'
import { accountOf } from '../entries/labels.ts'
import { TASK_CALENDAR } from '../entries/task-entry.ts'
import type { CalendarModel } from './calendar-model.ts'
import type { ReadResult } from './event-reader.ts'
import type { ReadRun } from './read-run.ts'
import { type CalendarState, currentEntries, type Paging, readContext, searchInput } from './state.ts'
import type { SearchRequest } from './visit-state.ts'

export const MAX_QUERY_LENGTH = 200
const TYPING_PAUSE_MS = 300

/** Creates requests from the search form, and reads the pages of results. */
export class Search {
  readonly #model: CalendarModel
  #followed = ''
  /** The form was invalid, and the page shows an error. */
  #refused = false
  #pause: ReturnType<typeof setTimeout> | undefined

  constructor(model: CalendarModel) {
    this.#model = model
  }

  /** Searches after a pause in typing. */
  follow(): void {
    const { state } = this.#model
    const { searching, searchText, searchStart, searchEnd, searchRequest, composing, busy, editor } = state
    const ready = searching && !composing && !busy && !editor?.dirty
    const form = JSON.stringify([ready, searchText, searchStart, searchEnd, searchRequest])
    if (form === this.#followed) return
    this.stop()
    this.#followed = form
    if (!ready) return
    if (!searchText.trim()) this.#model.set({ searchRequest: null })
    else if (this.#refused || JSON.stringify(requestOf(state)) !== JSON.stringify(searchRequest)) {
      this.#submitAfterPause()
    }
  }

  stop(): void {
    clearTimeout(this.#pause)
    this.#followed = ''
  }

  /** Also waits for a date that is being typed, since submitting would take the half of it. */
  #submitAfterPause(): void {
    this.#pause = setTimeout(() => (isTyping() ? this.#submitAfterPause() : this.submit()), TYPING_PAUSE_MS)
  }

  readonly submit = (): void => {
    const model = this.#model
    if (model.state.composing) return
    model.leaveFor(() => {
      const searchRequest = requestOf(model.state)
      this.#refused = !searchRequest
      if (!searchRequest) {
        model.set({ error: t('calendarView.enterASearchTermAndSetTheEndDate') })
        return
      }
      model.editor.dismiss()
      model.set({ error: null, searchPages: {}, searchRequest, revision: model.state.revision + 1 })
    })
  }

  /** Reads each calendar's first page, then as many more as were shown before. Calls `publish` after each result. */
  async read(run: ReadRun, input: ScheduleSearchInput, read: ReadResult, publish: () => void): Promise<void> {
    const { tokens, counts } = read.paging
    let targets: SearchBatchTarget[] = read.chosen
      .filter(source => !(accountOf(source) in read.errors))
      .map(({ id }) => ({ calendarId: id }))

    while (run.active && targets.length > 0) {
      for (const { calendarId } of targets) delete tokens[calendarId]
      await run.searchBatch(targets, input, result => {
        const { calendarId } = result
        if ('error' in result) read.calendarErrors[calendarId] = failureText(result.error)
        else {
          read.entries = read.entries.concat(result.page.entries)
          countPage(read.paging, calendarId, result.page)
        }
        publish()
      })
      const { searchPages } = this.#model.state
      targets = nextPages(read.paging).filter(
        ({ calendarId }) => counts[calendarId]! < (searchPages[calendarId] ?? 1),
      )
    }
    await this.#blameAccounts(run, read)
  }

  /** If all calendars of an account have failed, checks whether the account itself has. */
  async #blameAccounts(run: ReadRun, read: ReadResult): Promise<void> {
    for (const [account, sources] of Map.groupBy(read.chosen, accountOf)) {
      const reason = read.calendarErrors[sources[0]!.id]
      if (!reason || !sources.every(({ id }) => id in read.calendarErrors) || !run.active) continue
      if (!(await this.#model.reader.accountAnswers(read, sources[0]!))) read.errors[account] = reason
    }
  }

  /** Reads the next page of the tasks and of each calendar that has one. If one fails, the next call retries it. */
  readonly moreResults = async (): Promise<void> => {
    const model = this.#model
    const { state, reader, taskLayer } = model
    const { searchPages, moreTasks } = state
    if (state.loading || state.busy || taskLayer.isSearching) return
    if (moreTasks) {
      model.set({ searchPages: { ...searchPages, [TASK_CALENDAR]: (searchPages[TASK_CALENDAR] ?? 1) + 1 } })
    }
    const input = searchInput(state)
    if (!input || state.paging?.context !== readContext(state)) return

    const run = reader.beginRun()
    const paging = structuredClone(state.paging)
    model.set({ loading: true })
    try {
      await run.searchBatch(nextPages(paging), input, result => {
        const { calendarId } = result
        const { [calendarId]: _, ...calendarErrors } = model.state.calendarErrors
        if ('error' in result) calendarErrors[calendarId] = failureText(result.error)
        else {
          countPage(paging, calendarId, result.page)
          const entries = [...currentEntries(model.state), ...result.page.entries]
          const merged = new Map(entries.map(entry => [key(entry), entry]))
          reader.acceptSnapshot(reader.writes.layOver([...merged.values()], run.writeRevision))
          const { searchPages } = model.state
          model.set({ paging: structuredClone(paging), searchPages: { ...searchPages, ...paging.counts } })
        }
        model.set({ calendarErrors })
      })
    } catch (failure) {
      if (run.active) model.set({ readError: failureText(failure) })
    } finally {
      if (run.active) model.set({ loading: false })
    }
  }
}

export const hasMoreResults = (state: CalendarState): boolean =>
  state.moreTasks || (state.paging?.context === readContext(state) && nextPages(state.paging).length > 0)

export function countPage(
  { tokens, counts }: Paging,
  calendarId: string,
  { nextPageToken }: SearchPage,
): void {
  counts[calendarId] = (counts[calendarId] ?? 0) + 1
  if (nextPageToken) tokens[calendarId] = nextPageToken
  else delete tokens[calendarId]
}

const nextPages = ({ tokens }: Paging): SearchBatchTarget[] =>
  Object.entries(tokens).map(([calendarId, pageToken]) => ({ calendarId, pageToken }))

/** The request for the form; null if that is empty or invalid. */
function requestOf({ searchText, searchStart, searchEnd }: CalendarState): SearchRequest | null {
  const query = searchText.trim()
  if (!query || searchText.length > MAX_QUERY_LENGTH) return null
  if ([searchStart, searchEnd].some(day => day && !isUsableDay(day))) return null
  if (searchStart && searchEnd && searchEnd < searchStart) return null
  return {
    query,
    ...(searchStart && { first: searchStart }),
    ...(searchEnd && { end: addDays(searchEnd, 1) }),
  }
}
