import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { PathLookup } from './path-lookup.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

test('a path is checked in the background at each read', async () => {
  const changed = vi.fn()
  const exists = vi.fn(async () => true)
  const paths = new PathLookup({ changed, exists })
  expect(paths.has('C:\\plan.png')).toBe(false)
  await vi.advanceTimersByTimeAsync(0)
  expect([changed.mock.calls.length, paths.has('C:\\plan.png')]).toEqual([1, true])

  exists.mockResolvedValue(false)
  await vi.advanceTimersByTimeAsync(0)
  paths.has('C:\\plan.png')
  await vi.advanceTimersByTimeAsync(0)
  expect([changed.mock.calls.length, paths.has('C:\\plan.png')]).toEqual([2, false])
})

test('whoever opens a path gets a fresh answer, and waits two seconds at most', async () => {
  const exists = vi.fn(async () => false)
  const paths = new PathLookup({ changed: () => {}, exists })
  await paths.find('C:\\plan.png')
  exists.mockResolvedValue(true)
  expect(await paths.find('C:\\plan.png')).toBe(true)

  exists.mockReturnValue(new Promise(() => {}))
  const slow = Promise.all(['Z:\\a', 'Z:\\b'].map(paths.find))
  await vi.advanceTimersByTimeAsync(2000)
  expect([await slow, await paths.find('Z:\\c')]).toEqual([[false, false], false])
})

test('a network server is never asked, and a drive that doesn’t answer only once', async () => {
  const { promise, resolve } = Promise.withResolvers<boolean>()
  const exists = vi.fn((path: string) => (path.startsWith('Z') ? promise : Promise.resolve(true)))
  const paths = new PathLookup({ changed: () => {}, exists })
  for (const path of ['\\\\server\\share\\plan.png', '//server/share']) expect(paths.has(path)).toBe(true)
  expect(exists).not.toHaveBeenCalled()

  paths.has('Z:\\a')
  await vi.advanceTimersByTimeAsync(2000)
  expect([paths.has('Z:\\a'), paths.has('Z:\\b'), exists.mock.calls.length]).toEqual([false, false, 1])
  paths.has('C:\\c')
  resolve(true)
  await vi.advanceTimersByTimeAsync(0)
  expect([paths.has('Z:\\a'), paths.has('C:\\c')]).toEqual([true, true])
})

test('a slow drive causes one more read, not an endless series', async () => {
  const exists = () => new Promise<boolean>(resolve => setTimeout(() => resolve(true), 3000))
  const changed = vi.fn(() => void paths.has('Z:\\a'))
  const paths = new PathLookup({ changed, exists })
  paths.has('Z:\\a')
  await vi.advanceTimersByTimeAsync(60_000)
  expect([changed.mock.calls.length, paths.has('Z:\\a')]).toEqual([1, true])
})
