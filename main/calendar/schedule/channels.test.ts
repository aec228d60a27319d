import { expect, test } from 'vitest'
import { TestWindow } from '#main/ipc/testing.ts'
import type { SearchBatchResult } from '#shared/records/calendar.ts'
import { type ScheduleChannelDeps, scheduleChannels } from './channels.ts'

const id = (digit: string) => digit.repeat(36)
const turn = () => new Promise(setImmediate)

test('a window has one search at a time: a new one, a cancellation or closing the window stops it', async () => {
  const running: { found(calendarId: string): void; end(): void; signal: AbortSignal }[] = []
  const { searchBatch, cancelSearch } = scheduleChannels({
    schedule: {
      searchBatch: (_targets, _input, receive, signal) =>
        new Promise(end => {
          running.push({ found: calendarId => receive({ calendarId } as SearchBatchResult), end, signal })
        }),
    } as ScheduleChannelDeps['schedule'],
    openUrl: async () => {},
  }).schedule
  const [main, other] = [new TestWindow(), new TestWindow()]
  const ask = ({ operation }: { operation: unknown }, window: TestWindow, id: string) =>
    (operation as (...args: unknown[]) => Promise<unknown>)(window.webContents, id).catch(() => 'failed')

  const first = ask(searchBatch, main, id('1'))
  const beside = ask(searchBatch, other, id('2'))
  await turn()
  running[0]?.found('early')
  const second = ask(searchBatch, main, id('3'))
  await turn()
  expect(running.map(({ signal }) => signal.aborted)).toEqual([true, false])
  running[0]?.found('late')
  running[0]?.end()
  expect(await first).toBe('failed')

  await turn()
  await ask(cancelSearch, main, id('1'))
  running[2]?.found('work')
  running[2]?.end()
  expect(await second).toEqual([{ calendarId: 'work' }])
  expect(main.heard).toEqual([
    ['schedule:searchPage', id('1'), { calendarId: 'early' }],
    ['schedule:searchPage', id('3'), { calendarId: 'work' }],
  ])

  other.page.emit('destroyed')
  running[1]?.end()
  expect(await beside).toBe('failed')
})
