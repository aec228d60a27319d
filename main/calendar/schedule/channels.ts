import type { WebContents } from 'electron'
import { calls, runs, runsFor } from '#main/ipc/channel.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { ScheduleSearchInput, SearchBatchResult, SearchBatchTarget } from '#shared/records/calendar.ts'
import type { EventLinks, LinkedEvent } from './link-target.ts'
import type { ScheduleApi } from './schedule-api.ts'

export interface ScheduleChannelDeps {
  schedule: ScheduleApi & EventLinks
  openUrl(url: string): Promise<void>
}

export function scheduleChannels({ schedule, openUrl }: ScheduleChannelDeps) {
  const searches = batchSearches(schedule)
  /** The window may still have finished edits queued when the user quits. */
  const written = { whileLeaving: true } as const
  return {
    schedule: {
      accounts: calls(schedule, 'accounts'),
      connectAccount: calls(schedule, 'connectAccount', { foreground: true }),
      removeAccount: calls(schedule, 'removeAccount', { foreground: true }),
      calendars: calls(schedule, 'calendars'),
      events: calls(schedule, 'events'),
      search: calls(schedule, 'search'),
      searchBatch: runsFor(searches.start),
      cancelSearch: runsFor(searches.cancel, { whileLeaving: true }),
      openLink: runs(async (event: LinkedEvent, address: string) =>
        openUrl(await schedule.linkTarget(event, address)),
      ),
      series: calls(schedule, 'series'),
      respond: calls(schedule, 'respond', written),
      changeSeries: calls(schedule, 'changeSeries', written),
      finishSeries: calls(schedule, 'finishSeries', written),
      create: calls(schedule, 'create', written),
      update: calls(schedule, 'update', written),
      remove: calls(schedule, 'remove', written),
    },
  }
}

interface Search {
  id: string
  controller: AbortController
  done: Promise<unknown>
}

/** One search at a time for each window, which gets the results calendar by calendar. */
function batchSearches(schedule: ScheduleApi) {
  const current = new Map<WebContents, Search>()
  const watched = new WeakSet<WebContents>()

  function start(
    sender: WebContents,
    id: string,
    targets: SearchBatchTarget[],
    input: ScheduleSearchInput,
  ): Promise<SearchBatchResult[]> {
    if (typeof id !== 'string' || !/^[0-9a-f-]{36}$/i.test(id)) throw refusal('invalidSearchRequest')
    const previous = current.get(sender)
    previous?.controller.abort()
    if (!watched.has(sender)) {
      watched.add(sender)
      sender.once('destroyed', () => current.get(sender)?.controller.abort())
    }
    const controller = new AbortController()
    const { signal } = controller
    const results: SearchBatchResult[] = []
    const work = async () => {
      await previous?.done.catch(() => {})
      signal.throwIfAborted()
      await schedule.searchBatch(
        targets,
        input,
        result => {
          results.push(result)
          if (!signal.aborted && !sender.isDestroyed()) sender.send('schedule:searchPage', id, result)
        },
        signal,
      )
      signal.throwIfAborted()
      return results
    }
    const search: Search = { id, controller, done: Promise.resolve() }
    const done = work().finally(() => {
      if (current.get(sender) === search) current.delete(sender)
    })
    search.done = done
    current.set(sender, search)
    return done
  }

  async function cancel(sender: WebContents, id: string): Promise<void> {
    const search = current.get(sender)
    if (!search || search.id !== id) return
    search.controller.abort()
    await search.done.catch(() => {})
  }

  return { start, cancel }
}
