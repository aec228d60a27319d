// The activity panel, and records from before a story began.
import { randomUUID } from 'node:crypto'
import Database from 'better-sqlite3'
import type { Locator, Page } from 'playwright-core'
import type { ActivityContent, ActivityEntry } from '#shared/records/activity.ts'
import type { App } from './app.ts'
import { databaseOf } from './full-disk.ts'

export async function openActivityPanel(page: Page): Promise<Locator> {
  await page.getByRole('button', { name: '설정', exact: true }).click()
  await page.getByRole('dialog').getByRole('button', { name: '활동 기록', exact: true }).click()
  return page.locator('.activity')
}

export interface PastEntry extends Partial<ActivityEntry> {
  startedAt: number
  endedAt: number
  /** Oldest first, 15 seconds apart. */
  excerpts?: Partial<ActivityContent>[]
}

/** Writes entries into the database of the running app, which isn't told of them. */
export function recordPast(app: App, entries: PastEntry[]): void {
  const db = new Database(databaseOf(app.userData), { fileMustExist: true })
  const addEntry = db.prepare(
    `INSERT INTO local_activity
       (id, session_id, device_id, started_at, ended_at, app_id, app_name, title, url, source, idle)
     VALUES (@id, @sessionId, 'device', @startedAt, @endedAt, @appId, @appName, @title, @url, @source, @idle)`,
  )
  const addExcerpt = db.prepare(
    `INSERT INTO local_activity_content
       (id, activity_id, observed_at, fingerprint, status, body, selection, truncated)
     VALUES (@id, @activityId, @observedAt, @id, @status, @body, @selection, @truncated)`,
  )
  db.transaction(() => {
    for (const { excerpts = [], idle, ...entry } of entries) {
      const activityId = randomUUID()
      addEntry.run({ ...ENTRY, ...entry, id: activityId, idle: idle ? 1 : 0 })
      for (const [index, { truncated, ...excerpt }] of excerpts.entries()) {
        const place = { id: randomUUID(), activityId, observedAt: entry.startedAt + index * 15_000 }
        addExcerpt.run({ ...EXCERPT, ...excerpt, ...place, truncated: truncated ? 1 : 0 })
      }
    }
  }).immediate()
  db.close()
}

const ENTRY = {
  sessionId: 'session',
  appId: 'com.apple.TextEdit',
  appName: '텍스트 편집기',
  title: null,
  url: null,
  source: 'native',
}
const EXCERPT = { status: 'captured', body: '', selection: '' }

/** The local time on the day that lies `days` before today. */
export function daysAgo(days: number, hour: number, minute = 0, second = 0): number {
  const today = new Date()
  return new Date(
    today.getFullYear(),
    today.getMonth(),
    today.getDate() - days,
    hour,
    minute,
    second,
  ).getTime()
}
