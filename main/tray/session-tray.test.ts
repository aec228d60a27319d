import { beforeEach, expect, test, vi } from 'vitest'
import { desktop } from '#local/desktop/outside.ts'
import type { TrayDisplay } from '#shared/records/device-settings.ts'
import type { RhythmRun } from '#shared/records/rhythm.ts'
import type { Session } from '#shared/records/session.ts'
import { SessionTray } from './session-tray.ts'
import { sessionTitle } from './title.ts'

const startedAt = '2026-05-04T09:00:00.000Z'
const session = { id: 's', workspaceName: '집필', startedAt, stoppedAt: null } as Session
const run: RhythmRun = {
  sessionId: 's',
  startedAt,
  beat: { index: 0, startedAt },
  set: {
    id: 'preset:50-10',
    name: '50/10',
    beats: [{ name: '작업', minutes: 50, rest: false }],
    repeat: true,
    advance: 'manual',
  },
}
const after = (seconds: number) => Date.parse(startedAt) + seconds * 1000

test.each<[Partial<Session>, RhythmRun | null, TrayDisplay, number, string]>([
  [{}, null, 'both', 42, '집필 0:42'],
  [{}, null, 'rhythm', 3909, '집필 1:05:09'],
  [{}, run, 'both', 0.4, '집필 0:00 · 작업 50:00'],
  [{}, run, 'rhythm', 3065, '작업 +1:05'],
  [{}, run, 'session', 1, '집필 0:01'],
  [{}, { ...run, sessionId: 'another' }, 'rhythm', 1, '집필 0:01'],
  [{ workspaceName: '가'.repeat(40) }, null, 'both', 0, `${'가'.repeat(40)} 0:00`],
  [{ workspaceName: '📚'.repeat(41) }, null, 'both', 0, `${'📚'.repeat(39)}… 0:00`],
])('the menu bar says what runs (%#)', (change, rhythm, display, seconds, title) => {
  expect(sessionTitle({ ...session, ...change }, rhythm, display, after(seconds))).toBe(title)
})

const group = {
  ...session,
  groupId: 'g',
  workspaceName: '학교',
  segments: [{ workspaceId: 'a', workspaceName: '수학' }],
} as unknown as Session

let display: TrayDisplay
const open = vi.fn()
const quit = vi.fn()
const allocate = vi.fn()
const shown = () => [...desktop.trays][0]?.getTitle()
const entries = () => desktop.menu?.items.filter(({ label }) => label).map(item => item.label)

beforeEach(() => {
  for (const tray of desktop.trays) tray.destroy()
  vi.clearAllMocks()
  display = 'both'
})
const makeTray = (platform: NodeJS.Platform = 'darwin') =>
  new SessionTray({
    open,
    quit,
    allocate,
    display: {
      get: () => display,
      set(value) {
        if (value === 'session') throw new Error('화면 모드를 저장하지 못했습니다')
        display = value
        return value
      },
    },
    iconPath: 'build/icon.png',
    workspaces: async () => [
      { id: 'a', name: '수학', groupId: 'g' },
      { id: 'b', name: '역사', groupId: 'g' },
      { id: 'c', name: '집' },
      { id: 'd', name: 'R&D', groupId: 'g' },
    ],
    platform,
  })

test('a click opens the app or, for a group session, the menu to choose the vesk', async () => {
  const tray = makeTray()
  const [icon] = desktop.trays
  expect(shown()).toBe('오르바넬')
  tray.show(session, null)
  icon?.press()
  expect(open).toHaveBeenCalledOnce()

  tray.show(group, null)
  expect(shown()).toMatch(/^학교 › 수학 /)
  icon?.press()
  await expect.poll(() => entries()).toContain('역사')
  expect(entries()).toEqual(['학교 › 수학', '학교만 기록', '수학', '역사', 'R&&D', '표시', '오르바넬 열기'])
  expect(desktop.menu?.items.find(({ checked }) => checked)?.label).toBe('수학')

  allocate.mockRejectedValueOnce(new Error('계정 전환 중입니다'))
  desktop.choose('역사')
  await expect.poll(() => entries()?.[0]).toBe('계정 전환 중입니다')
  allocate.mockResolvedValueOnce({ ...group, segments: [{ workspaceId: 'b', workspaceName: '역사' }] })
  desktop.choose('역사')
  await expect.poll(() => shown()).toMatch(/^학교 › 역사 /)
  expect(allocate).toHaveBeenLastCalledWith('s', 'b')
  tray.destroy()
  expect(desktop.trays.size).toBe(0)
})

test('on Windows, where closing the window only hides the app, the menu ends it', async () => {
  const tray = makeTray('win32')
  await tray.showMenu()
  expect(entries()).toEqual(['표시', '오르바넬 열기', '끝내기'])
  desktop.choose('끝내기')
  expect(quit).toHaveBeenCalledOnce()
})

test('a choice of what to show that cannot be stored does not change it', async () => {
  const tray = makeTray()
  tray.show(session, run)
  await tray.showMenu()
  desktop.choose('표시', '리듬')
  expect(shown()).toMatch(/^작업/)
  await tray.showMenu()
  desktop.choose('표시', '세션 시간')
  await expect.poll(() => entries()?.[0]).toBe('화면 모드를 저장하지 못했습니다')
  expect(shown()).toMatch(/^작업/)
})
