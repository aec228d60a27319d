import { afterEach, expect, test, vi } from 'vitest'
import { TestWindow } from '#main/ipc/testing.ts'
import { isThere, loadRenderer } from './page.ts'

afterEach(() => vi.useRealTimers())

test('a crashed page is reloaded at most once a minute, and counts as there only after it has loaded', () => {
  vi.useFakeTimers()
  const window = Object.assign(new TestWindow(), { loadFile: vi.fn(async () => {}) })
  const page = Object.assign(window.page, { setWindowOpenHandler() {} })
  const state = () => [window.loadFile.mock.calls.length, isThere(window.webContents)]
  loadRenderer(window.asWindow)
  expect(state()).toEqual([1, false])
  page.emit('did-finish-load')
  expect(state()).toEqual([1, true])

  page.emit('render-process-gone', {}, { reason: 'crashed' })
  vi.advanceTimersByTime(0)
  expect(state()).toEqual([2, false])
  page.emit('did-finish-load')
  expect(state()).toEqual([2, true])

  vi.advanceTimersByTime(20_000)
  vi.setSystemTime(Date.now() - 3_600_000) // the clock is set back
  page.emit('render-process-gone', {}, { reason: 'clean-exit' })
  vi.advanceTimersByTime(39_999)
  expect(state()).toEqual([2, false])
  vi.advanceTimersByTime(1)
  expect(state()).toEqual([3, false])
})
