// Shared by the tests of the calendar server: a cloud with it, the stand-in for Google, and the app's own client.
import { randomUUID } from 'node:crypto'
import { expect, onTestFinished } from 'vitest'
import { type CalendarMapping, RemoteCalendar } from '#main/calendar/server/remote-calendar.ts'
import { folderForTest } from '#tests/support/test-folder.ts'
import { startCloud } from '../cloud/cloud.ts'
import type { Row } from '../cloud/store.ts'
import { type ConsentChoices, startGoogle } from '../google/google.ts'
import { calendarServer, type ServerGoogle } from './calendar-server.ts'

export const ME = 'haneul@example.com'
export const PATIENCE = { timeout: 15_000, interval: 10 }

const STAMPS = { created_at: '2026-03-01T00:00:00.000Z', updated_at: '2026-03-01T00:00:00.000Z' }
const HOUR = ['2026-03-02T00:00:00.000Z', '2026-03-02T01:00:00.000Z'] as const

export const sessionRow = (columns: Row = {}) => ({
  id: randomUUID(),
  workspace_name: '논문',
  started_at: HOUR[0],
  stopped_at: HOUR[1],
  status: 'completed',
  origin_device_id: 'device',
  ...columns,
})

export const taskRow = (columns: Row = {}) => ({
  id: randomUUID(),
  kind: 'task',
  title: '교정',
  due_date: '2026-03-04',
  ...STAMPS,
  ...columns,
})

export const timeboxRow = (item_id: string) => ({
  id: randomUUID(),
  item_id,
  start_at: HOUR[0],
  end_at: HOUR[1],
  ...STAMPS,
})

export async function openServer() {
  const folder = folderForTest()
  const google = await startGoogle()
  let cloud = await startCloud({ folder, calendar: calendarServer(google) })
  onTestFinished(async () => {
    await cloud.stop()
    await google.stop()
  })
  const me = google.account(ME)
  const token = cloud.accessToken(ME)
  const remote = new RemoteCalendar({ url: cloud.config.apiUrl, accessToken: async () => token })
  const eventsIn = (name: string) =>
    me.calendars().flatMap(({ id, summary }) => (summary === name ? me.events(id) : []))
  const handover = () => ({
    legacyAccessToken: google.grant(ME).access_token,
    ledgerId: me.calendarNamed('오르바넬')?.id ?? null,
    planId: me.calendarNamed('오르바넬 계획')?.id ?? null,
  })

  /** Gives a consent for the primary account, and answers the status after it. */
  async function consent(choices: ConsentChoices = {}, eventsAccess = false) {
    const before = await remote.status()
    const { url } = await remote.connect(
      'Asia/Seoul',
      before.enabled ? undefined : { ...handover(), events: [] },
      eventsAccess,
    )
    await google.consent(url, choices)
    const hasEnded = async () => {
      const { lastError, grantVersion } = await remote.status()
      return Boolean(lastError) || grantVersion !== before.grantVersion
    }
    await expect.poll(hasEnded, PATIENCE).toBe(true)
    return { ...(await remote.status()), consentState: new URL(url).searchParams.get('state')! }
  }

  const settled = () => expect.poll(async () => (await remote.status()).pending, PATIENCE).toBe(0)
  return {
    get cloud() {
      return cloud
    },
    folder,
    google,
    me,
    remote,
    handover,
    consent,
    settled,
    ledger: () => eventsIn('오르바넬'),
    plan: () => eventsIn('오르바넬 계획'),
    /** The methods of the requests to Google since the last call. */
    sent: () => google.requests.splice(0).map(({ method }) => method),
    async move(events: CalendarMapping[] = []) {
      await consent({}, true)
      const { legacyAccessToken, ...calendars } = handover()
      await remote.prepareActivation(events, calendars, legacyAccessToken)
      await remote.activate()
      await settled()
    },
    async restart(next: ServerGoogle = google) {
      await cloud.stop()
      cloud = await startCloud({ folder, identity: cloud.identity, calendar: calendarServer(next) })
      // The first request may use a kept-alive connection to the stopped server.
      await expect.poll(() => remote.status().catch(() => null), PATIENCE).not.toBeNull()
    },
  }
}

export type TestServer = Awaited<ReturnType<typeof openServer>>
