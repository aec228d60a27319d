import { randomUUID } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { startGoogle } from '#local/google/google.ts'
import { openCalendar } from '#tests/support/calendar-screen.ts'
import { button } from '#tests/support/items-page.ts'
import { startSignedIn } from '#tests/support/signed-in.ts'
import { tempFolder } from '#tests/support/temp-folder.ts'

const WORK = 'work@example.com'
const MARCH = ['2026-03-01T00:00:00+09:00', '2026-04-01T00:00:00+09:00'] as const

test('a second Google account is kept across a restart, and its series is split by the device itself', async () => {
  using folder = tempFolder()
  await using google = await startGoogle()
  await using app = await startSignedIn({ userData: folder.path, env: google.environment })
  let window = await app.window()
  const opened = () => app.run(({ desktop }) => desktop.opened)
  async function consentPage(nth: number): Promise<string> {
    await expect.poll(opened).toHaveLength(nth)
    return (await opened()).at(-1)!
  }
  const tokenFiles = () =>
    readdirSync(folder.path, { recursive: true, encoding: 'utf8' }).filter(path =>
      /google-.*\.bin$/.test(path),
    )

  const primary = window.evaluate(() => orvanel.calendar.connectEvents())
  await google.consent(await consentPage(1))
  await primary

  // Only one consent is open at a time, and it is cancelled like that of the primary account.
  const cancelled = window.evaluate(() => orvanel.schedule.connectAccount().catch(String))
  await consentPage(2)
  expect(await window.evaluate(() => orvanel.calendar.connect().catch(String))).toContain(
    '진행 중인 Google 연결',
  )
  await window.evaluate(() => orvanel.calendar.cancelConnect())
  expect(await cancelled).toContain('Google Calendar 연결을 취소했습니다')

  const second = window.evaluate(() => orvanel.schedule.connectAccount())
  await google.consent(await consentPage(3), { email: WORK })
  const account = await second
  expect(tokenFiles()).toHaveLength(2)

  await app.restart()
  window = await app.window()
  await window.evaluate(
    async ({ id, created, changed, month }) => {
      const { schedule } = orvanel
      const calendar = (await schedule.calendars(id))[0]!.id
      const input = { title: '회의', description: '', location: '', allDay: true }
      const repeat = { frequency: 'WEEKLY', interval: 1, count: 3 } as const
      const master = await schedule.create(calendar, created, {
        ...input,
        start: '2026-03-02',
        end: '2026-03-03',
        repeat,
      })
      const occurrence = (await schedule.events(calendar, month[0], month[1]))[1]!
      await schedule.changeSeries(calendar, occurrence.id, occurrence.etag, {
        scope: 'following',
        requestId: changed,
        masterId: master.id,
        masterEtag: master.etag,
        input: { ...input, start: '2026-03-10', end: '2026-03-11' },
      })
    },
    { id: account.id, created: randomUUID(), changed: randomUUID(), month: MARCH },
  )
  const days = google.account(WORK).instances(WORK, ...MARCH)
  expect(days.map(event => event.start?.date)).toEqual(['2026-03-02', '2026-03-10', '2026-03-17'])

  await window.evaluate(id => orvanel.schedule.removeAccount(id), account.id)
  expect(tokenFiles()).toHaveLength(1)

  // A consent page that stays open prevents quitting, until the connection is cancelled in the settings.
  await openCalendar(window)
  await window.locator('.cal-accounts-fold').click()
  await button(window, 'Google 계정 추가').click()
  await consentPage(1)
  await app.run(({ app }) => app.quit())
  await window.getByRole('dialog', { name: '설정' }).getByRole('button', { name: '연결 취소' }).click()
  expect(await app.quit()).toBe(0)
})
