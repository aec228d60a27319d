import { afterEach, expect, test, vi } from 'vitest'
import type { ProfileGate } from '#main/ipc/profile-gate.ts'
import type { Services } from '#main/profile/services.ts'
import { startHeartbeat } from './heartbeat.ts'

afterEach(() => vi.useRealTimers())

test('when a periodic run fails or is skipped, the next one does its work', async () => {
  vi.useFakeTimers()
  using logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const names = vi.fn(async () => {})
  const purgeExpired = vi.fn(async () => {})
  const idle = async () => {}
  const services = {
    sessionNames: { sweep: names },
    trash: { purgeExpired },
    sync: { syncAllUnsynced: idle, sweepEdits: idle },
    projection: { sweep: idle },
    images: { flushPurges: idle },
  }
  const locked = vi.fn(() => false)
  const accountIsOpen = vi.fn(() => true)
  startHeartbeat(services as unknown as Services, { locked } as unknown as ProfileGate, accountIsOpen)
  locked.mockReturnValueOnce(true)
  accountIsOpen.mockReturnValueOnce(false)
  names.mockRejectedValueOnce(new Error('database is locked'))

  await vi.advanceTimersByTimeAsync(4 * 300_000 - 1)
  expect(purgeExpired).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(purgeExpired).toHaveBeenCalledOnce()
  expect(logged).toHaveBeenCalledOnce()
})
