import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { app } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { desktop } from '#local/desktop/outside.ts'
import { autoUpdater } from '#local/desktop/updater.ts'
import type { LeaveResult } from '#shared/records/leave.ts'
import type { UpdateState } from '#shared/records/updates.ts'
import { folderForFile } from '#tests/support/test-folder.ts'
import { createUpdater } from './updater.ts'

const resourcesPath = folderForFile()
writeFileSync(join(resourcesPath, 'app-update.yml'), '')
Object.assign(process, { resourcesPath })

const prepare = vi.fn<() => Promise<LeaveResult>>()
const resume = vi.fn()
const quitAndInstall = vi.spyOn(autoUpdater, 'quitAndInstall').mockImplementation(() => {})
vi.spyOn(console, 'error').mockImplementation(() => {})
let states: UpdateState[]

beforeEach(() => {
  vi.clearAllMocks()
  prepare.mockResolvedValue({ ok: true })
  states = []
  desktop.release = { version: '9.0.0' }
  desktop.dialogs.length = 0
})
afterEach(() => {
  app.emit('will-quit')
  autoUpdater.removeAllListeners()
  vi.useRealTimers()
})

function start(isPackaged = true) {
  Object.assign(app, { isPackaged })
  const updates = createUpdater({ prepare, resume, menuChanged() {} }, state => states.push(state))
  return { ...updates, click: updates.menu().click as () => void }
}
const told = () => desktop.dialogs.map(({ message }) => message)
const READY = '오르바넬 9.0.0 버전이 준비되었습니다'

test('a release is downloaded automatically; its notification leads to the installation', async () => {
  const updates = start()
  await updates.check()
  expect(states.map(({ status, percent }) => percent ?? status)).toEqual(['checking', 0, 0, 49, 99, 'ready'])
  expect(updates.menu()).toMatchObject({ label: '업데이트 설치 및 재시작…', enabled: true })
  expect(told()).toEqual([])

  desktop.answers.push({ response: 0 })
  desktop.notifications.at(-1)?.emit('click')
  await expect.poll(() => quitAndInstall).toHaveBeenCalledWith(false, true)
  expect(prepare).toHaveBeenCalledWith('9.0.0')
  expect(updates.status()).toMatchObject({ status: 'installing', nextVersion: '9.0.0' })
})

test('it checks for updates ten seconds after the start and every six hours, until the app quits', async () => {
  desktop.release = null
  vi.useFakeTimers()
  start()
  const checksAfter = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms)
    await vi.dynamicImportSettled()
    return states.filter(({ status }) => status === 'checking').length
  }
  expect([await checksAfter(9_999), await checksAfter(1), await checksAfter(6 * 3_600_000)]).toEqual([
    0, 1, 2,
  ])
  app.emit('will-quit')
  expect(vi.getTimerCount()).toBe(0)
})

test.each<[string, typeof desktop.release, string, boolean]>([
  ['disabled', null, '이 빌드에서는 자동 업데이트를 사용할 수 없습니다', false],
  ['current', null, '최신 버전을 사용 중입니다', true],
  ['error', { version: '9.0.0', failure: 'checksum' }, '업데이트를 확인하지 못했습니다', true],
  ['ready', { version: '9.0.0' }, READY, true],
])('a check from the menu that ends as %s says so', async (status, release, message, isPackaged) => {
  desktop.release = release
  const updates = start(isPackaged)
  updates.click()
  await vi.waitFor(() => expect([told(), updates.menu().enabled]).toEqual([[message], true]), 60_000)
  expect(updates.status().status).toBe(status)
  expect(prepare).not.toHaveBeenCalled()
})

test('unsaved work postpones the installation, and after a failed one the app can be used again', async () => {
  const updates = start()
  await updates.check()
  prepare.mockResolvedValueOnce({ ok: false, reason: '항목을 저장하거나 취소하세요' })
  desktop.answers.push({ response: 0 })
  await Promise.all([updates.install(), updates.install()])
  expect(told()).toEqual([READY, '아직 재시작할 수 없습니다'])
  expect(desktop.dialogs.at(-1)?.detail).toBe('항목을 저장하거나 취소하세요')
  expect([updates.status().status, resume.mock.calls.length]).toEqual(['ready', 1])
  expect(quitAndInstall).not.toHaveBeenCalled()

  desktop.answers.push({ response: 0 })
  await updates.install()
  autoUpdater.emit('error', new Error('signature'))
  expect(told().at(-1)).toBe('업데이트를 설치하지 못했습니다')
  expect([updates.status().status, resume.mock.calls.length]).toEqual(['error', 2])
  expect(updates.menu()).toMatchObject({ label: '업데이트 확인…', enabled: true })
})
