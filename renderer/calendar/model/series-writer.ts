import { t } from '#shared/language/translate.ts'
import type { AttendanceReply, CalendarEntry, ScheduleSearchInput } from '#shared/records/calendar.ts'
import { failureText } from '../../ui/ipc-error.ts'
import { monthRange } from '../entries/days.ts'
import { key, locked, replaceEntries } from '../entries/entry.ts'
import { withSentTitle } from '../entries/labels.ts'
import type { CalendarModel } from './calendar-model.ts'
import { withPreview } from './compose.ts'
import { canRespond } from './editor.ts'
import type { EditorState } from './editor-form.ts'
import { countPage } from './search.ts'
import { seriesPreview } from './series-preview.ts'
import {
  currentEntries,
  knownCalendars,
  readContext,
  searchInput,
  type Write,
  type WritePreview,
} from './state.ts'
import { affectedEntries } from './write-preview.ts'

/** Runs writes that may change many occurrences. Reads pause meanwhile, and the calendar is read again afterwards. */
export class SeriesWriter {
  readonly #model: CalendarModel

  constructor(model: CalendarModel) {
    this.#model = model
  }

  /** Shows a change of a repeating event, or of one that gets a rule. Throws if it can't be saved. */
  preview(write: Write, { scope = 'single', series }: EditorState): WritePreview {
    if (write.entry?.recurring && scope !== 'single' && !series) {
      throw new Error(t('calendarView.loadTheRecurringEventSOriginalBeforeTryingAgain'))
    }
    return seriesPreview(this.#model.state, write, scope, scope === 'single' ? undefined : series)
  }

  /** Saves such a change. Must be called inside `mutate`. */
  async write(write: Write, draft: EditorState): Promise<void> {
    const { api } = this.#model
    const { entry, input, calendarId, requestId } = write
    const { scope = 'single', series } = draft
    const preview = this.preview(write, draft)

    const sent = input && withSentTitle(input)
    const request = (): Promise<unknown> => {
      if (!entry) return api.schedule.create(calendarId, requestId, sent!)
      const { id, etag } = entry
      if (entry.recurring && scope !== 'single' && series) {
        const master = { masterId: series.master.id, masterEtag: series.master.etag }
        return api.schedule.changeSeries(calendarId, id, etag, { scope, requestId, ...master, input: sent })
      }
      return sent
        ? api.schedule.update(calendarId, id, etag, sent)
        : api.schedule.remove(calendarId, id, etag)
    }
    await this.#withoutReads(async () => {
      await this.#send(preview, draft, request)
      await this.#refreshSeries(calendarId, withPreview(currentEntries(this.#model.state), preview))
    })
  }

  /** Answers the open invitation, for this occurrence or for all. */
  async respond(status: AttendanceReply['status']): Promise<void> {
    const { state, api, writer } = this.#model
    const { editor } = state
    const entry = editor?.entry
    if (!entry || !canRespond(state, entry)) return
    const master = editor.replyScope === 'all' ? editor.series?.master : null
    if (master !== null && !master?.canRespond) return

    const affected = affectedEntries(currentEntries(state), entry, editor.replyScope)
    const series = { removed: affected.map(key), entries: affected.map(other => answered(other, status)) }
    const preview = { id: editor.requestId, entry: null, item: null, series }
    const reply = { status, ...(master && { masterId: master.id, masterEtag: master.etag }) }
    const request = () => api.schedule.respond(entry.calendarId, entry.id, entry.etag, reply)

    await writer.mutate(() =>
      this.#withoutReads(async () => {
        const saved = await this.#send(preview, { ...editor, response: status }, request)
        if (entry.recurring)
          await this.#refreshSeries(entry.calendarId, withPreview(currentEntries(state), preview))
        else writer.applyEntry(key(saved), saved)
      }),
    )
  }

  /** Completes a "this and following" change whose old series was never ended. */
  readonly finishSplit = async (): Promise<void> => {
    const model = this.#model
    const { editor } = model.state
    const master = editor?.series?.master
    if (!master) return
    await model.writer.mutate(() =>
      this.#withoutReads(async () => {
        const finished = await model.api.schedule.finishSeries(editor.calendarId, master.id, master.etag)
        // Keep unsaved changes to the new series open, since they can be saved only now.
        if (editor.dirty)
          model.set({ editor: { ...editor, series: { ...editor.series!, master: finished } } })
        else model.editor.dismiss()
        await this.#refreshSeries(editor.calendarId, currentEntries(model.state))
      }),
    )
  }

  async #withoutReads(work: () => Promise<void>): Promise<void> {
    this.#model.set({ seriesWriting: true })
    this.#model.reader.interrupt()
    try {
      await work()
    } finally {
      this.#model.set({ seriesWriting: false })
    }
  }

  /** Sends a request. If it fails, everything is read again, since it may have changed part of the series. */
  async #send<Answer>(
    preview: WritePreview,
    draft: EditorState,
    request: () => Promise<Answer>,
  ): Promise<Answer> {
    const model = this.#model
    try {
      return await model.writer.send(preview, { ...draft, submitted: true }, request)
    } catch (failure) {
      model.set({ revision: model.state.revision + 1 })
      throw failure
    }
  }

  /** Reads one calendar again after a write. If that fails, shows `fallback`, read-only. */
  async #refreshSeries(calendarId: string, fallback: CalendarEntry[]): Promise<void> {
    const model = this.#model
    const { reader } = model
    // The months read before are outdated now. They are shown only until they can be read again.
    reader.writes.record([])
    model.set({ rereading: true })
    try {
      const input = searchInput(model.state)
      const rows = await (input
        ? this.#searchAgain(calendarId, input)
        : reader.readEvents(calendarId, monthRange(model.state.date)))
      reader.invalidateBrowsing()
      const shown = currentEntries(model.state)
      const before = shown.filter(entry => entry.calendarId === calendarId)
      reader.writes.record([
        ...before.map(entry => [key(entry), null] as const),
        ...rows.map(entry => [key(entry), entry] as const),
      ])
      reader.acceptSnapshot(replaceEntries(shown, entry => entry.calendarId === calendarId, rows))
      // A change of the series gives a new version to every occurrence, also to one that the user has edited meanwhile.
      // Other events have one only if they were changed elsewhere, which a queued drag may not overwrite.
      for (const entry of rows) {
        if (entry.recurring) this.#model.writer.rebase(key(entry), { entry, item: null })
      }
      reader.retryFailed(calendarId)
      model.set({ readError: null, pending: null })
    } catch (failure) {
      model.set({
        shown: {
          context: readContext(model.state),
          entries: fallback.map(locked),
          days: monthRange(model.state.date),
          calendars: knownCalendars(model.state, monthRange(model.state.date)),
          restored: false,
        },
        readError: t('calendarView.savedReloadTheLatestOccurrences', { message: failureText(failure) }),
        pending: null,
      })
    } finally {
      model.set({ rereading: false })
    }
  }

  /** Reads as many result pages of a calendar as were shown. */
  async #searchAgain(calendarId: string, input: ScheduleSearchInput): Promise<CalendarEntry[]> {
    const { state, api } = this.#model
    const context = readContext(state)
    const paging =
      state.paging?.context === context ? structuredClone(state.paging) : { context, tokens: {}, counts: {} }
    const wanted = paging.counts[calendarId] ?? 1
    const rows: CalendarEntry[] = []
    let pageToken: string | undefined
    paging.counts[calendarId] = 0
    do {
      const page = await api.schedule.search(calendarId, { ...input, ...(pageToken && { pageToken }) })
      rows.push(...page.entries)
      countPage(paging, calendarId, page)
      pageToken = page.nextPageToken
    } while (pageToken && paging.counts[calendarId]! < wanted)
    this.#model.set({ paging })
    return rows
  }
}

const answered = (entry: CalendarEntry, responseStatus: AttendanceReply['status']): CalendarEntry => ({
  ...entry,
  canRespond: false,
  attendees: entry.attendees.map(attendee => (attendee.self ? { ...attendee, responseStatus } : attendee)),
})
