import { beforeEach, expect, test } from 'vitest'
import { SqliteKvRepo } from '#main/database/kv.ts'
import { openTestVesks, type TestVesks } from '#main/vesks/testing.ts'
import type { ActivitySettings } from '#shared/records/activity.ts'
import type { BrowserTab } from './activity-browsers.ts'
import { DEFAULT_SETTINGS } from './activity-input.ts'
import { ActivityService } from './activity-service.ts'
import type { ActivityHelperAnswer } from './native-reader.ts'

const START = Date.parse('2026-03-02T09:00:00.000Z')
const ALL = { from: 0, to: START * 2 }

let here: TestVesks
let vesk: string
let activity: ActivityService
/** The fake system that the service observes. */
let desk: {
  front: ActivityHelperAnswer | 'locked' | null
  tab: BrowserTab | null
  idle: number
  wall: number
  monotonic: number
  allowed: boolean
  opened: string[]
  asked: string[][]
  /** Runs while the service waits for the probe. */
  meanwhile: () => unknown
}

const notes: ActivityHelperAnswer = {
  ...{ appId: 'com.example.notes', appName: 'Notes', pid: 1, browser: false, windowId: 'w' },
  ...{ title: 'Plan', url: null, reason: null, content: undefined },
}
const textEdit = { ...notes, appId: 'com.apple.TextEdit', appName: 'TextEdit', url: 'file:///me/plan.txt' }
const browser = { ...notes, appId: 'com.example.browser', appName: 'Browser', browser: true }

beforeEach(async () => {
  here = await openTestVesks()
  vesk = (await here.workspaces.create('논문')).id
  desk = {
    ...{ front: notes, tab: null, idle: 0, wall: START, monotonic: 0, allowed: true, opened: [], asked: [] },
    meanwhile: () => {},
  }
  activity = await open()
})

async function open() {
  const service = new ActivityService({
    db: here.db,
    kv: new SqliteKvRepo(here.db),
    deviceId: 'here',
    active: () => here.sessions.active(),
    reader: {
      async read(_excluded, _identityOnly, contentApps = []) {
        desk.asked.push([...contentApps])
        await desk.meanwhile()
        return desk.front
      },
      stop() {},
    },
    browsers: { read: async () => desk.tab, stop() {}, count: () => 0, problem: () => null },
    allowed: () => desk.allowed,
    idleSeconds: () => desk.idle,
    openSource: async url => void desk.opened.push(url),
    changed() {},
    now: () => desk.wall,
    monotonic: () => desk.monotonic,
  })
  await service.init()
  return service
}

const configure = (settings: Partial<ActivitySettings> = {}) =>
  activity.configure({ ...DEFAULT_SETTINGS, enabled: true, ...settings })

/** Takes one sample, some seconds after the last. */
async function sample(seconds = 2, front: typeof desk.front = desk.front) {
  desk.wall += seconds * 1000
  desk.monotonic += seconds * 1000
  desk.front = front
  await activity.tick()
  return activity.state().status
}

/** The recorded entries, earliest first: what was in front, from which second to which. */
const recorded = async () =>
  (await activity.list(ALL))
    .map(({ source, appName, startedAt, endedAt }) => {
      const seconds = [startedAt, endedAt].map(time => (time - START) / 1000)
      return [source === 'gap' ? source : appName, ...seconds]
    })
    .sort((a, b) => Number(a[1]) - Number(b[1]) || Number(a[2]) - Number(b[2]))

test('records only when it is enabled and a session runs on this device', async () => {
  expect(await sample()).toBe('off')
  expect(await configure({ paused: true })).toMatchObject({ status: 'paused', retentionDays: 30 })
  expect((await configure()).status).toBe('waiting')
  const there = await openTestVesks({ deviceId: 'there', db: here.db })
  await there.sessions.start(vesk)
  expect(await sample()).toBe('waiting')
  const { session } = await here.sessions.start(vesk)
  desk.allowed = false
  expect(await sample()).toBe('waiting')
  desk.allowed = true
  expect(await sample()).toBe('collecting')
  expect(await activity.list(ALL)).toEqual([
    {
      ...{ id: expect.any(String), sessionId: session.id, sessionName: '논문', deviceId: 'here' },
      ...{ segmentStart: null, startedAt: desk.wall, endedAt: desk.wall, appId: 'com.example.notes' },
      ...{ appName: 'Notes', windowId: 'w', title: 'Plan', url: null, source: 'native', reason: null },
      idle: false,
    },
  ])
})

test('equal samples make one entry, and time without samples is a gap', async () => {
  await configure()
  await here.sessions.start(vesk)
  await sample(2)
  await sample(2)
  await sample(2, textEdit)
  await sample(7)
  // The wall clock jumps ahead.
  desk.wall += 5000
  await sample(2)
  expect(await recorded()).toEqual([
    ['Notes', 2, 4],
    ['TextEdit', 6, 6],
    ['gap', 6, 13],
    ['TextEdit', 13, 13],
    ['gap', 13, 20],
    ['TextEdit', 20, 20],
  ])

  desk.wall -= 60_000
  expect(await sample()).toBe('unavailable')
  expect(activity.state().reason).toBe('시계가 뒤로 바뀌어 겹치는 시간은 기록하지 않습니다.')
  expect(await recorded()).toHaveLength(6)
})

test('leaves out excluded apps, and gives the reason when it can record only the app', async () => {
  await configure({ excludedApps: ['Mail, NOTES', 'com.apple.textedit'] })
  await here.sessions.start(vesk)
  await sample(2, { ...textEdit, appId: 'other', reason: 'permission' })
  expect(activity.state().reason).toContain('손쉬운 사용 권한이 필요합니다')
  for (const front of [notes, textEdit, null]) expect(await sample(2, front)).toBe('collecting')
  expect(activity.state().reason).toBeNull()
  await sample(2, { ...textEdit, appId: 'other' })
  expect(await recorded()).toEqual([
    ['TextEdit', 2, 2],
    ['TextEdit', 10, 10],
  ])
})

test('an excluded site is shown as it was typed, and a name that no host has is refused unless it is stored', async () => {
  await here.db.execute(`INSERT INTO kv (key, value) VALUES ('activity-settings', ?)`, [
    JSON.stringify({ ...DEFAULT_SETTINGS, excludedSites: ['국민은행', 'www.naver.com'] }),
  ])
  activity = await open()
  const added = ['예시.한국', 'wiki', 'xn--53h.example']
  const { settings } = await configure({
    excludedSites: [...activity.state().settings.excludedSites, ...added],
  })
  expect(settings.excludedSites).toEqual(['국민은행', 'naver.com', ...added])
  // The window sends them back with every other setting.
  expect((await configure(settings)).settings).toEqual(settings)
  await expect(configure({ excludedSites: ['우리은행'] })).rejects.toThrow(
    '제외 사이트에는 주소의 호스트만 입력하세요 (예: example.com)',
  )
  expect(activity.state().settings).toEqual(settings)
})

test('in a browser, only the tab in front is recorded', async () => {
  await configure()
  await here.sessions.start(vesk)
  await sample(2, browser)
  expect(activity.state().reason).toBe('브라우저는 연결된 일반 창의 활성 탭만 기록합니다.')
  desk.tab = { windowId: 'i:1:2', title: null, url: null }
  await sample()
  desk.tab = { windowId: 'i:1:2', title: 'A', url: 'https://example.com/' }
  await sample()
  // The user has left the browser while the tab was being read.
  const turns = [browser, { ...browser, pid: 2 }]
  desk.meanwhile = () => {
    desk.front = turns.shift() ?? null
  }
  await sample()
  expect(await activity.list(ALL)).toMatchObject([
    { title: 'A', url: 'https://example.com/', windowId: 'i:1:2', source: 'browser', reason: null },
    { title: 'Plan', url: null, reason: 'address-unavailable' },
  ])
})

test('reads text every fifteen seconds, from permitted apps, while the user is active', async () => {
  await configure({ contentApps: ['com.apple.textedit'] })
  await here.sessions.start(vesk)
  const text = (body: string) => ({ status: 'captured', body, selection: '', truncated: false })
  await sample(2, { ...textEdit, content: text('one') })
  await sample(14, { ...textEdit, content: text('two') })
  await sample(1, { ...textEdit, content: text('three') })
  desk.idle = 300
  await sample(20, { ...textEdit, content: text('four') })
  const captured = []
  for (const { id } of await activity.list(ALL)) captured.push(...(await activity.content(id)))
  expect(captured.map(({ body }) => body).sort()).toEqual(['one', 'three'])
  expect(desk.asked.filter(apps => apps.length > 0)).toHaveLength(2)
  expect(await activity.list({ from: desk.wall, to: desk.wall + 1 })).toMatchObject([{ idle: true }, {}])
})

test.each<[string, () => unknown]>([
  ['the settings change', () => void configure()],
  ['the screen is locked', () => activity.block('lock', true)],
  ['the profile is left', () => activity.interrupt()],
  [
    'recording is no longer allowed',
    () => {
      desk.allowed = false
    },
  ],
  ['the session ends', async () => here.sessions.discard((await here.sessions.active())!.id)],
])('stores nothing of a sample during which %s', async (_, happens) => {
  await configure()
  await here.sessions.start(vesk)
  desk.meanwhile = happens
  await sample()
  expect(await here.rows('local_activity')).toEqual([])
})

test('pauses while the screen is locked or the device sleeps', async () => {
  await configure()
  await here.sessions.start(vesk)
  activity.block('lock', true)
  activity.block('sleep', true)
  activity.block('sleep', false)
  expect([activity.state().status, await sample()]).toEqual(['locked', 'locked'])
  activity.block('lock', false)
  expect([activity.state().status, await sample(2, 'locked'), await sample(2, notes)]).toEqual([
    ...['waiting', 'locked', 'collecting'],
  ])
})

test('a session that was running at the start is recorded once a window shows it', async () => {
  await configure()
  const { session } = await here.sessions.start(vesk)
  activity = await open()
  expect(await sample()).toBe('recovering')
  await expect(activity.resumeSession('other')).rejects.toThrow('진행 중인 세션이 아닙니다')
  await activity.resumeSession(session.id)
  await activity.drain()
  expect(activity.state().status).toBe('collecting')
})

test('a failed sample is reported, and the next one is taken', async () => {
  await configure()
  await here.sessions.start(vesk)
  desk.meanwhile = () => Promise.reject(new Error('gone'))
  expect(await sample()).toBe('unavailable')
  expect(activity.state().reason).toBe('활동을 읽지 못했습니다. 타이머는 계속 동작합니다.')
  desk.meanwhile = () => {}
  expect(await sample()).toBe('collecting')
})

test('unreadable settings stop the recording until they are saved again', async () => {
  await here.db.execute("INSERT INTO kv (key, value) VALUES ('activity-settings', '{}')")
  activity = await open()
  await here.sessions.start(vesk)
  activity.block('lock', true)
  activity.block('lock', false)
  expect(await sample()).toBe('unavailable')
  expect(activity.state().reason).toContain('활동 기록 설정을 읽지 못해')
  await expect(configure({ excludedApps: ['\n'] })).rejects.toThrow('제외 목록은')
  expect([(await configure()).status, await sample()]).toEqual(['waiting', 'collecting'])
  expect((await open()).state().settings).toEqual({ ...DEFAULT_SETTINGS, enabled: true })
})

test('opens the page or document of an entry, but no file that could be a program', async () => {
  await configure()
  await here.sessions.start(vesk)
  const open = async (front: ActivityHelperAnswer) => {
    await activity.remove(null)
    await sample(2, front)
    const [entry] = await activity.list(ALL)
    return activity.openSource(entry!.id)
  }
  await open(textEdit)
  await open({ ...textEdit, url: 'file:///me/Letter.RTFD' })
  expect(desk.opened).toEqual(['file:///me/plan.txt', 'file:///me/Letter.RTFD'])
  const wrongType = '이 파일 형식은 활동 기록에서 열 수 없습니다'
  await expect(open({ ...textEdit, url: 'file:///me/run.command' })).rejects.toThrow(wrongType)
  await expect(open({ ...notes, url: 'file:///me/plan.txt' })).rejects.toThrow(wrongType)
  await expect(open(notes)).rejects.toThrow('원본 주소가 없거나 기록이 삭제되었습니다')
  await expect(activity.openSource('gone')).rejects.toThrow('원본 주소가 없거나 기록이 삭제되었습니다')
})
