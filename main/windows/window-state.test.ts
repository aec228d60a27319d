import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import type { BrowserWindow, Rectangle } from 'electron'
import { expect, test, vi } from 'vitest'
import { folderForFile } from '#tests/support/test-folder.ts'
import { readState, resolveBounds, trackWindowState } from './window-state.ts'

const work = { x: 0, y: 0, width: 1280, height: 800 }
const left = { x: -1920, y: 0, width: 1920, height: 1080 }
const at = (x: unknown, y: unknown, width: unknown = 900, height: unknown = 600) => ({ x, y, width, height })
const firstRun = { width: 1180, height: 740, maximized: false }

test.each<[string, unknown, object]>([
  ['no state', null, firstRun],
  ['a size of nothing', at(0, 0, 0), firstRun],
  ['texts for numbers', at(0, 0, '900', '600'), firstRun],
  ['a window larger than the screen', at(0, 0, 4000, 3000), { ...at(0, 0, 1280, 800), maximized: false }],
  ['a window too small to use', at(0, 0, 100, 100), { ...at(0, 0, 560, 360), maximized: false }],
  ['the second display', at(-1500, 100), { ...at(-1500, 100), maximized: false }],
  ['a display that is gone', at(5000, 100), { width: 900, height: 600, maximized: false }],
  ['a corner of 120 by 60', at(1160, 740), { ...at(1160, 740), maximized: false }],
  ['a corner of 119 by 60', at(1161, 740), { width: 900, height: 600, maximized: false }],
  ['no place', { ...at('a', null), maximized: true }, { width: 900, height: 600, maximized: true }],
])('a new main window after %s', (_, saved, bounds) => {
  expect(resolveBounds(saved, [work, left], work)).toEqual(bounds)
})

class Frame extends EventEmitter {
  bounds: Rectangle = { x: 10, y: 20, width: 900, height: 600 }
  maximized = false
  isMaximized = () => this.maximized
  isMinimized = () => false
  isFullScreen = () => false
  isDestroyed = () => false
  getNormalBounds = () => this.bounds
  getContentSize = () => (this.maximized ? [1280, 770] : [this.bounds.width - 16, this.bounds.height - 39])
}

const folder = folderForFile()

test('on Windows, the size before maximising is kept', () => {
  vi.useFakeTimers()
  const file = join(folder, 'window-state.json')
  const frame = new Frame()
  trackWindowState(frame as unknown as BrowserWindow, file, 'win32')
  frame.bounds = { ...frame.bounds, width: 1000 }
  frame.emit('resize')
  vi.advanceTimersByTime(399)
  expect(readState(file)).toBeNull()
  vi.advanceTimersByTime(1)
  const kept = { x: 10, y: 20, width: 1000, height: 600, contentWidth: 984, contentHeight: 561 }
  expect(readState(file)).toEqual({ ...kept, maximized: false })
  frame.maximized = true
  frame.emit('maximize')
  frame.emit('close')
  expect(readState(file)).toEqual({ ...kept, maximized: true })
})
