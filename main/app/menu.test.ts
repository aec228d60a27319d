import { app, Menu, type MenuItem } from 'electron'
import { afterEach, expect, test } from 'vitest'
import { setApplicationMenu } from './menu.ts'

const isPackaged = app.isPackaged
afterEach(() => {
  Object.assign(app, { isPackaged })
})

const all = (menu: Menu | null | undefined): MenuItem[] =>
  menu?.items.flatMap(item => [item, ...all(item.submenu)]) ?? []

test.each(['darwin', 'win32'] as const)(
  'an installed app’s menus on %s are in its language, and reload nothing',
  platform => {
    Object.assign(app, { isPackaged: true })
    setApplicationMenu(() => {}, { id: 'updates', label: '업데이트 확인…' }, platform)
    const entries = all(Menu.getApplicationMenu()).filter(
      ({ type, role }) => type !== 'separator' && role !== 'appMenu',
    )
    expect(entries.filter(({ label }) => !/[가-힣]/.test(label)).map(({ label }) => label)).toEqual([])
    expect(entries.filter(({ role }) => /reload/i.test(role ?? ''))).toEqual([])
    // Electron does nothing for this role on Windows.
    expect(entries.some(({ role }) => role === 'zoom')).toBe(platform === 'darwin')
    // Only macOS has these.
    const roles = entries.filter(({ role }) => /^(toggleTextReplacement|startSpeaking)$/.test(role ?? ''))
    expect(roles).toHaveLength(platform === 'darwin' ? 2 : 0)
    // The settings and the updater are where users of each system look for them.
    const [first] = Menu.getApplicationMenu()?.items ?? []
    expect(first?.submenu?.items.findIndex(({ id }) => id === 'settings')).toBe(platform === 'darwin' ? 2 : 0)
  },
)
