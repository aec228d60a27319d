import { UNTITLED } from '#shared/records/item.ts'
import { canonicalInstant, fieldsOf, isInstant, parseJson } from '#shared/records/reading.ts'
import type { Session } from '#shared/records/session.ts'
import { type SessionRow, toSession } from './session-reader.ts'
import { openSegment } from './session-times.ts'

/** Reads a row strictly, after the repairs that lose nothing: instants in the server's form, and blank titles. */
export const readSession = (row: SessionRow): Session => toSession(repaired(row))

/**
 * Reads any row, leaving out the lists that can't be read. Used where a failure would lock the user out: at
 * the app's start, at the start of a session and in the trash.
 */
export function salvageSession(stored: SessionRow): Session {
  const row = repaired(stored)
  if (!isInstant(row.startedAt))
    row.startedAt = isInstant(row.stoppedAt) ? row.stoppedAt : new Date(0).toISOString()
  const wholeTime = JSON.stringify([{ ...openSegment(row.startedAt, null), stoppedAt: row.stoppedAt }])
  const segments = row.groupId ? wholeTime : null
  for (const change of [{}, { taskIntervals: null }, { segments }, { segments, taskIntervals: null }]) {
    try {
      return toSession({ ...row, ...change })
    } catch {
      // The next attempt leaves out more lists.
    }
  }
  return toSession({ ...row, groupId: null, segments: null, taskIntervals: null })
}

const repaired = (row: SessionRow): SessionRow => ({
  ...row,
  startedAt: canonicalInstant(row.startedAt),
  stoppedAt: row.stoppedAt && canonicalInstant(row.stoppedAt),
  discardedAt: row.discardedAt && canonicalInstant(row.discardedAt),
  taskIntervals: row.taskIntervals && withTitles(row.taskIntervals),
})

function withTitles(text: string): string {
  const list = parseJson(text)
  if (!Array.isArray(list)) return text
  return JSON.stringify(
    list.map(entry => (fieldsOf(entry).title === '' ? { ...entry, title: UNTITLED } : entry)),
  )
}
