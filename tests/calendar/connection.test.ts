import { kill } from 'node:process'
import type { Page } from 'playwright-core'
import { afterEach, expect, test, vi } from 'vitest'
import { startGoogle } from '#local/google/google.ts'
import { startAccount, synced } from '#tests/support/account.ts'
import { connectCalendar, consenting } from '#tests/support/calendar.ts'
import { block, openCalendar } from '#tests/support/calendar-screen.ts'
import { button } from '#tests/support/items-page.ts'
import { startSignedIn } from '#tests/support/signed-in.ts'
import { folderForTest } from '#tests/support/test-folder.ts'
import { setClock } from '#tests/support/time.ts'

afterEach(() => vi.unstubAllEnvs())

const SESSIONS = 60

/** Creates finished sessions whose events are still to be written. */
const work = (page: Page, logs: string[]) =>
  page.evaluate(async logs => {
    const vesk = (await orvanel.workspaces.list())[0] ?? (await orvanel.workspaces.create('논문'))
    const ids: string[] = []
    for (const log of logs) {
      const { session } = await orvanel.sessions.start(vesk.id)
      ids.push((await orvanel.sessions.stop(session.id, log)).id)
    }
    return ids
  }, logs)

const status = (page: Page) => page.evaluate(() => orvanel.calendar.status())

test('connecting doesn’t wait for a backlog, can be cancelled, works despite a silent server, and keeps events and zone', async () => {
  vi.stubEnv('TZ', 'Asia/Seoul')
  await using google = await startGoogle()
  await using account = await startAccount({ google })
  const { app, page: first } = await account.device()
  let page = first
  const me = google.account()
  const [start, end] = [12, 13].map(hour => ({
    dateTime: new Date(new Date().setHours(hour, 0, 0, 0)).toISOString(),
  }))
  me.insert(me.email, { summary: '치과', start, end })
  const written = () => me.events(me.calendarNamed('오르바넬')?.id ?? me.email).length
  await work(page, Array(SESSIONS).fill('기록'))

  // The device's own consent starts the backlog, in which each request takes half a second. The server's
  // consent page stays open.
  for (let request = 0; request < 10 * SESSIONS; request++) void google.faults.delay(/calendars/, 500)
  const connecting = page.evaluate(() => orvanel.calendar.connect().catch(({ message }) => String(message)))
  const opened = () => app.run(({ desktop }) => desktop.opened.filter(url => url.includes('/o/oauth2/')))
  await expect.poll(async () => (await opened()).length).toBe(1)
  await google.consent((await opened())[0]!)
  await expect.poll(async () => (await opened()).length).toBe(2)
  await page.evaluate(() => orvanel.calendar.cancelConnect())
  expect(await connecting).toContain('연결을 취소했습니다')
  expect(await status(page)).toMatchObject({ state: 'connected', mode: 'local' })
  await expect.poll(written).toBeGreaterThan(1)

  // The calendar moves while most of the backlog is still to be written, although the server's status fails
  // meanwhile.
  const began = Date.now()
  let failed = 0
  await consenting(app, google, async () => {
    const moved = page.evaluate(() => orvanel.calendar.connect())
    await expect.poll(async () => (await opened()).length).toBe(3)
    void account.cloud.faults.refuse('GET /calendar/status', 500).then(() => failed++)
    await moved
  })
  expect(written()).toBeLessThan(SESSIONS)
  expect([failed, Date.now() - began < 30_000]).toEqual([1, true])
  google.faults.clear()
  await expect.poll(written).toBe(SESSIONS)

  // The page's events come back after the grant was revoked.
  await consenting(app, google, () => page.evaluate(() => orvanel.calendar.connectEvents()))
  google.revoke()
  await expect
    .poll(async () => {
      await page.evaluate(() => orvanel.plan.today()).catch(() => {})
      return (await status(page)).state
    })
    .toBe('not-connected')
  await consenting(app, google, () => page.evaluate(() => orvanel.calendar.connect()))
  await openCalendar(await app.window())
  await block(page, '치과').waitFor()

  // Started in Berlin's time zone, the app writes and shows Berlin's time.
  vi.stubEnv('TZ', 'Europe/Berlin')
  await app.restart()
  page = (await synced(app)).page
  await expect.poll(async () => (await status(page)).timeZone).toBe('Europe/Berlin')
  await page.evaluate(async () => {
    const { id } = await orvanel.items.create({ kind: 'task', title: '교정' })
    await orvanel.items.setDue(id, '2031-07-01')
    await orvanel.items.setTime(id, '09:00', null)
  })
  const plan = () => me.events(me.calendarNamed('오르바넬 계획')!.id)[0]?.start?.dateTime ?? ''
  await expect.poll(() => plan() && new Date(plan()).toISOString()).toBe('2031-07-01T07:00:00.000Z')
  await openCalendar(page)
  await page.locator('.cal-status').getByText('Europe/Berlin').waitFor()
})

test('a device that sleeps during its sweep while another one moves the calendar overwrites nothing', async () => {
  await using google = await startGoogle()
  await using account = await startAccount({ google })
  const [sleeper, other] = [await account.device(), await account.device()]
  const me = google.account()
  await connectCalendar(sleeper.app, google, 'device')
  const logs = () => me.events(me.calendarNamed('오르바넬')!.id).map(event => event.description)
  const [a, b, c] = await work(sleeper.page, ['a', 'b', 'c'])
  await expect.poll(logs).toEqual(['a', 'b', 'c'])
  const edit = ({ page }: typeof other, id: string | undefined, log: string, seen: string) =>
    page.evaluate(edit => orvanel.sessions.editLog(...edit), [id!, log, seen] as const)

  // Google is unreachable at first, so that one sweep has three edits to write. The device sleeps during the first.
  google.offline = true
  await edit(sleeper, a, 'a2', 'a')
  await edit(sleeper, b, 'b2', 'b')
  await sleeper.uploaded()
  const logThere = () => other.page.evaluate(async id => (await orvanel.sessions.get(id))?.log, b!)
  await expect.poll(logThere).toBe('b2')
  google.offline = false
  // The time-out of a request doesn't run while the device sleeps.
  await sleeper.app.run(() => {
    AbortSignal.timeout = () => new AbortController().signal
  })
  const held = google.faults.hold(/^PATCH .*\/events/)
  await edit(sleeper, c, 'c2', 'c')
  const wake = await held
  await setClock(sleeper.app, Date.now() + 120_000)
  const process = await sleeper.app.run(() => globalThis.process.pid)
  kill(process, 'SIGSTOP')

  await edit(other, b, 'b3', 'b2')
  await consenting(other.app, google, () => other.page.evaluate(() => orvanel.calendar.connect()))
  await expect.poll(logs).toContain('b3')
  google.requests.length = 0
  wake()
  kill(process, 'SIGCONT')
  await expect.poll(async () => (await status(sleeper.page)).mode).toBe('server')
  const overwritten = google.requests.filter(({ body }) => JSON.stringify(body)?.includes('b2'))
  expect([overwritten, logs()]).toEqual([[], expect.arrayContaining(['b3'])])
})

test('another Google client in .env requires a new consent, and the page keeps its events', async () => {
  await using google = await startGoogle()
  const env = google.environment
  await using app = await startSignedIn({ userData: folderForTest(), env })
  await connectCalendar(app, google, 'device')
  google.changeClient()
  google.expireTokens()
  Object.assign(env, google.environment)
  await app.restart()
  const page = await app.window()
  await button(page, '작업').waitFor()
  expect(await status(page)).toEqual({ state: 'not-connected' })
  await consenting(app, google, () => page.evaluate(() => orvanel.calendar.connect()))
  await expect.poll(() => status(page)).toMatchObject({ state: 'connected', eventsAccess: true })
})

test('without a calendar and with Settings closed, writing a note sends no calendar or usage requests', async () => {
  await using account = await startAccount()
  const { page, uploaded } = await account.device()
  await page.evaluate(() => orvanel.items.create({ kind: 'note', title: '초고' }))
  await button(page, '노트').click()
  await button(page, '초고').click()
  const body = page.getByRole('textbox', { name: '본문' })
  await body.click()
  await uploaded()

  const asked: string[] = []
  const listens = ({ path }: { path: string }) => {
    if (/calendar|usage/.test(path)) asked.push(path)
    return false
  }
  void account.cloud.faults.delay(listens, 0)
  for (let line = 0; line < 4; line++) {
    await page.keyboard.type('봄이 오면 다시 쓴다. ', { delay: 60 })
    // Each line is saved, uploaded and confirmed.
    await expect
      .poll(() =>
        page.evaluate(async () => (await orvanel.items.list()).find(({ kind }) => kind === 'note')?.body),
      )
      .toContain('봄이 오면 다시 쓴다. '.repeat(line + 1).trim())
    await uploaded()
  }
  expect(asked).toEqual([])
})
