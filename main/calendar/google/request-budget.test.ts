import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, expect, test, vi } from 'vitest'
import { RequestBudget } from './request-budget.ts'

vi.mock('node:timers/promises', () => ({
  setTimeout: (ms: number) => Promise.resolve(void vi.advanceTimersByTime(ms)),
}))

afterEach(() => void vi.useRealTimers())

test('a backlog leaves room below the 600 requests a minute that Google allows, and the user never waits', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const budget = new RequestBudget()
  const sent: number[] = []
  const fetch = budget.counted(async () => Response.json(sent.push(Date.now())))
  for (let record = 0; record < 2000; record++) {
    await budget.room()
    // A search and a write, 20 ms each.
    for (const _ of ['GET', 'POST']) {
      await sleep(20)
      await fetch('')
    }
  }
  const inMinuteFrom = (start: number) => sent.filter(at => at >= start && at < start + 60_000).length
  expect(Math.max(...sent.map(inMinuteFrom))).toBeLessThan(520)
  expect(sent.at(-1)! - sent[0]!).toBeLessThan(10 * 60_000)
})
