import type { DedupeReport } from './connection.ts'
import { type AppCalendarName, listOwnCalendars } from './google/app-calendar.ts'
import { type GoogleHttp, hasStatus } from './google/http.ts'
import { calendarPath, pathFor } from './google/paths.ts'
import type { EventsQuery, KeyValueStore } from './google/types.ts'

/**
 * Among several calendars with one of the app's names, keeps the one with the most events and permanently
 * deletes only empty ones.
 */
export async function dedupeCalendars(
  http: GoogleHttp,
  kv: KeyValueStore,
  targets: AppCalendarName[],
): Promise<DedupeReport[]> {
  const calendars = await listOwnCalendars(http)
  const reports: DedupeReport[] = []
  for (const { summary, key } of targets) {
    const ids = calendars.filter(calendar => calendar.summary === summary).map(calendar => calendar.id!)
    const [kept, ...others] = await rank(http, ids, await kv.get(key))
    const deleted = others.filter(({ events }) => events === 0).map(({ id }) => id)
    const skipped = others.filter(({ events }) => events > 0).map(({ id }) => id)
    for (const id of deleted) await http.request('DELETE', calendarPath(id))
    if (kept) await kv.set(key, kept.id)
    reports.push({ summary, kept: kept?.id ?? null, deleted, skipped })
  }
  return reports
}

/** The readable calendars: most events first, then the stored one, then in the given order. */
async function rank(http: GoogleHttp, ids: string[], storedId: string | null) {
  const query = { maxResults: 2500 } satisfies EventsQuery
  const counted: { id: string; events: number }[] = []
  for (const id of ids) {
    try {
      // Counts all pages, since Google may send an empty page before others.
      counted.push({ id, events: (await http.list(pathFor(id), { query })).length })
    } catch (error) {
      if (!hasStatus(error, 404)) throw error
    }
  }
  return counted.sort((a, b) => b.events - a.events || Number(b.id === storedId) - Number(a.id === storedId))
}
