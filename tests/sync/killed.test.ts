import { randomInt, randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import Database from 'better-sqlite3'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { Cloud } from '#local/cloud/cloud.ts'
import { profilePaths } from '#main/account/profile-paths.ts'
import { ME, startAccount, synced } from '../support/account.ts'

const APPLY = '/rest/v1/rpc/orvanel_apply'
const AT = '2026-03-02T09:00:00.000Z'

/** The app is killed a random time after one of these. */
const MOMENTS = ['first download', 'writing', 'answer lost', 'upload under way', 'download'] as const

test('killed repeatedly while it writes and syncs, the app loses nothing it confirmed and does nothing twice', async () => {
  await using account = await startAccount()
  const { cloud } = account
  const work = new Work()
  const elsewhere = addElsewhere(cloud, 1000)
  const marked = new Set<string>()
  const downloading = cloud.faults.hold('/sync/stream')
  const app = await account.app()

  for (const moment of MOMENTS) {
    let writing: Promise<unknown> | undefined
    if (moment === 'first download') {
      const goOn = await downloading
      goOn()
    } else {
      const { page, uploaded } = await synced(app)
      let reached: Promise<unknown> | undefined
      if (moment === 'upload under way') reached = cloud.faults.hold(APPLY)
      if (moment === 'answer lost') reached = cloud.faults.dropAnswer(APPLY)
      if (moment === 'download') {
        await uploaded() // downloads aren't applied while an upload is pending
        elsewhere.push(...addElsewhere(cloud, 1000))
      }
      await work.one(page)
      writing = Promise.all([work.on(page), work.on(page)])
      await Promise.race([reached, writing])
    }
    await pause(randomInt(moment === 'writing' ? 1500 : 150))
    work.killed = true
    await app.kill()
    await writing
    work.killed = false

    // Applying an upload twice would undo this.
    const taken = cloud
      .rows<{ id: string; title: string }>(ME, 'items')
      .filter(({ title }) => work.asked.has(title))
    cloud.changeRows(
      ME,
      'items',
      taken.map(({ id }) => ({ id, priority: 'high' })),
    )
    for (const { id } of taken) marked.add(id)
    await app.start()
  }

  const { page, uploaded } = await synced(app)
  expect(await uploaded()).toMatchObject({ rejectedUploads: 0 })
  expect(cloud.rows(ME, 'conflicts')).toEqual([])
  const stored = cloud.rows<{ id: string; title: string; done: number; priority: string | null }>(ME, 'items')
  const shown = () =>
    page.evaluate(async () =>
      (await orvanel.items.list())
        .map(({ id, title, done, priority }) => `${id} ${title} ${Number(done)} ${priority}`)
        .sort(),
    )
  await expect
    .poll(shown, { interval: 500 })
    .toEqual(stored.map(({ id, title, done, priority }) => `${id} ${title} ${done} ${priority}`))

  const titles = new Set(stored.map(({ title }) => title))
  const done = stored.filter(({ done }) => done)
  const doneTitles = new Set(done.map(({ title }) => title))
  expect({
    lost: [...elsewhere, ...work.created].filter(title => !titles.has(title)),
    unchecked: work.checked.filter(title => !doneTitles.has(title)),
    doubled: stored.length - titles.size,
    takenBack: stored.filter(({ id, priority }) => marked.has(id) && priority !== 'high'),
  }).toEqual({ lost: [], unchecked: [], doubled: 0, takenBack: [] })
  // Checking off a task writes to two tables: both or neither.
  const completed = cloud.rows(ME, 'item_completions').map(row => row.item_id)
  expect(completed.sort()).toEqual(done.map(({ id }) => id))

  await app.quit()
  const key = { kind: 'account', authOrigin: cloud.config.url, userId: cloud.account(ME).id } as const
  const file = new Database(profilePaths(app.userData, key).database)
  const integrity = file.pragma('integrity_check', { simple: true })
  file.close()
  expect(integrity).toBe('ok')
})

/** A user who adds tasks and checks them off, and remembers which ones the app has confirmed. */
class Work {
  readonly asked = new Set<string>()
  readonly created: string[] = []
  readonly checked: string[] = []
  killed = false

  async one(page: Page): Promise<void> {
    const title = `여기서-${this.asked.size}`
    this.asked.add(title)
    const { id } = await page.evaluate(title => orvanel.items.create({ title }), title)
    this.created.push(title)
    await page.evaluate(id => orvanel.items.toggle(id), id)
    this.checked.push(title)
  }

  /** Continues until the app is killed; an earlier failure fails the test. */
  async on(page: Page): Promise<void> {
    try {
      for (;;) await this.one(page)
    } catch (error) {
      if (!this.killed) throw error
    }
  }
}

/** Adds tasks from another device; answers their titles. */
function addElsewhere(cloud: Cloud, count: number): string[] {
  const rows = Array.from({ length: count }, () => {
    const id = randomUUID()
    return { id, kind: 'task', title: `저기서-${id}`, created_at: AT, updated_at: AT }
  })
  cloud.changeRows(ME, 'items', rows)
  return rows.map(({ title }) => title)
}
