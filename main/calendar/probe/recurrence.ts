import { randomUUID } from 'node:crypto'
import { addDays } from '#shared/dates/date-key.ts'
import { localInput } from '#shared/dates/wall-clock.ts'
import type { CalendarEntry, EventInput } from '#shared/records/calendar.ts'
import type { ScheduleClientDeps } from '../schedule/client.ts'
import { checkEqual, type RunStep, recorded } from './steps.ts'
import { TestSeries } from './test-series.ts'

/** Its daylight-saving time begins on 8 March 2026. */
const ZONE = 'America/New_York'

const BASE = {
  title: '오르바넬 반복 일정 연결 시험',
  description: '시험 뒤 자동으로 삭제됩니다',
  location: '',
  allDay: false,
  timeZone: ZONE,
}

export async function probeRecurrence(
  deps: ScheduleClientDeps,
  calendarId: string,
  run: RunStep,
): Promise<void> {
  const series = new TestSeries(deps, calendarId)
  try {
    await run('반복 전체 변경·이동 및 취소 예외 보존', () => changeWithExceptions(series, run))
    await run('매일 반복의 DST 시각·종료일·종일 전환', () => crossClockChange(series))
    await run('종일 월말·윤년·반복 생성 재시도', () => skipMissingDays(series))
    await run('DST 건너뛰는 시각의 Google 회차', () => startInClockGap(series))
  } finally {
    for (const id of series.created) await run('반복 시험 일정 정리', () => series.delete(id)).catch(recorded)
  }
}

async function changeWithExceptions(series: TestSeries, run: RunStep): Promise<void> {
  const { client, calendarId } = series
  const id = await series.create({
    ...hourFrom('2026-03-02T14:00:00Z'),
    repeat: { frequency: 'WEEKLY', interval: 1, weekdays: [1], count: 5 },
  })
  const moved = { ...hourFrom('2026-03-10T13:00:00Z'), title: '오르바넬 시험 · 이번만 이동' }
  const location = '반복 전체 수정 시험'

  const second = (await series.entries(id, 5))[1]!
  await run('반복 시험 · 개별 이동', () => client.update(calendarId, second.id, second.etag, moved))
  const third = (await series.entries(id, 5))[2]!
  await run('반복 시험 · 개별 취소', () => client.remove(calendarId, third.id, third.etag))
  const last = (await series.entries(id, 4))[3]!
  const saveAll = await series.prepareChange(last, 'all', { ...hourFrom(last.start), location })
  await run('반복 시험 · 전체 저장', saveAll)
  await run('반복 시험 · 전체 저장 재시도', saveAll)

  const entries = await series.entries(id, 4)
  const exception = entries[1]!
  checkEqual([exception.title, new Date(exception.start).toISOString()], [moved.title, moved.start])
  checkEqual(entries[3]!.location, location)
  await run('이동 회차에서 이후 분할·남은 횟수·재시도', () => splitAt(series, id, exception))
}

async function splitAt(series: TestSeries, id: string, occurrence: CalendarEntry): Promise<void> {
  const input = { ...hourFrom(occurrence.start), title: '오르바넬 반복 분할 시험' }
  const split = await series.prepareChange(occurrence, 'following', input)
  const next = await split()
  checkEqual(next?.pendingSplit, false)
  checkEqual((await split())?.id, next!.id)
  await series.entries(id, 1)

  const entries = await series.entries(next!.id, 4)
  const weekdays = entries.map(({ start }) => new Date(start).getUTCDay())
  checkEqual(weekdays, [2, 2, 2, 2])
  const removeFollowing = await series.prepareChange(entries[1]!, 'following', null)
  await removeFollowing()
  await series.entries(next!.id, 1)
}

async function crossClockChange(series: TestSeries): Promise<void> {
  const id = await series.create({
    ...hourFrom('2026-03-07T14:00:00Z'),
    repeat: { frequency: 'DAILY', interval: 1, until: '2026-03-09' },
  })
  checkEqual(await series.starts(id), [
    '2026-03-07T14:00:00.000Z',
    '2026-03-08T13:00:00.000Z',
    '2026-03-09T13:00:00.000Z',
  ])
  const first = (await series.entries(id, 3))[0]!
  const makeAllDay = await series.prepareChange(first, 'all', allDay('2026-03-07'))
  await makeAllDay()
  checkEqual(await series.starts(id), ['2026-03-07', '2026-03-08', '2026-03-09'])
}

async function skipMissingDays(series: TestSeries): Promise<void> {
  for (const [frequency, days] of [
    ['MONTHLY', ['2026-01-31', '2026-03-31', '2026-05-31']],
    ['YEARLY', ['2024-02-29', '2028-02-29', '2032-02-29']],
  ] as const) {
    const input = { ...allDay(days[0]), repeat: { frequency, interval: 1, count: 3 } }
    const request = randomUUID()
    const id = await series.create(input, request)
    checkEqual(await series.create(input, request), id)
    checkEqual(await series.starts(id), days)
  }
}

async function startInClockGap(series: TestSeries): Promise<void> {
  const id = await series.create({
    ...hourFrom('2026-03-07T07:30:00Z'),
    repeat: { frequency: 'DAILY', interval: 1, count: 3 },
  })
  const onTheClock = (await series.starts(id)).map(start => localInput(start, ZONE))
  checkEqual(onTheClock, ['2026-03-07T02:30', '2026-03-08T03:30', '2026-03-09T02:30'])
}

const hourFrom = (start: string): EventInput => ({
  ...BASE,
  start: new Date(start).toISOString(),
  end: new Date(Date.parse(start) + 3_600_000).toISOString(),
})

const allDay = (day: string): EventInput => ({ ...BASE, allDay: true, start: day, end: addDays(day, 1) })
