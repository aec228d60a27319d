import { randomUUID } from 'node:crypto'
import { addDays } from '#shared/dates/date-key.ts'
import type { CalendarEntry, EventInput, ScheduleSearchInput } from '#shared/records/calendar.ts'
import { hasStatus } from '../google/http.ts'
import type { GoogleScheduleClient } from '../schedule/client.ts'
import { check, type RunStep, recorded, secondsAfter } from './steps.ts'

const DAY = 24 * 60 * 60

export async function probeEvents(
  client: GoogleScheduleClient,
  calendarId: string,
  now: Date,
  run: RunStep,
): Promise<void> {
  const request = randomUUID()
  const input: EventInput = {
    title: `오르바넬 주간 캘린더 연결 시험 ${request}`,
    description: '시험 뒤 자동으로 삭제됩니다',
    location: '',
    allDay: false,
    start: now.toISOString(),
    end: secondsAfter(now, 60),
  }
  let etag = ''
  const id = await run('일반 일정 생성', async () => {
    const created = await client.create(calendarId, request, input)
    etag = created.etag
    return created.id
  })
  const firstEtag = etag
  const isOurs = (entry: CalendarEntry) => entry.id === id

  const listed = async (from: number, to: number) =>
    (await client.events(calendarId, secondsAfter(now, from), secondsAfter(now, to))).find(isOurs)

  async function isFound(search: ScheduleSearchInput): Promise<boolean> {
    const { entries, nextPageToken: pageToken } = await client.search(calendarId, search)
    return entries.some(isOurs) || (pageToken !== undefined && isFound({ ...search, pageToken }))
  }

  async function update(change: Partial<EventInput>, seen = etag) {
    const entry = await client.update(calendarId, id, seen, { ...input, ...change })
    etag = entry.etag
    return entry
  }

  try {
    await run('생성 재시도 중복 방지', async () => {
      check(isOurs(await client.create(calendarId, request, input)), '중복 일정이 생성되었습니다')
    })
    await run('주간 일정 범위 조회', async () =>
      check((await listed(-60, 120))?.etag, '일정을 읽지 못했습니다'),
    )
    await run('6주 월 범위 조회', async () => {
      check(await listed(-21 * DAY, 21 * DAY), '월 범위에서 일정을 읽지 못했습니다')
    })
    await run('날짜 없는 일정 검색', async () => {
      check(await isFound({ query: input.title }), '검색에서 일정을 읽지 못했습니다')
    })
    await run('여러 해 기간의 일정 검색', async () => {
      const range = { start: secondsAfter(now, -3 * 366 * DAY), end: secondsAfter(now, 3 * 366 * DAY) }
      check(await isFound({ query: input.title, ...range }), '여러 해 검색에서 일정을 읽지 못했습니다')
    })
    await run('ETag를 확인한 일정 수정', () => update({ title: '오르바넬 주간 캘린더 수정 시험' }))
    await run('오래된 일정 수정 거절', async () => {
      const saved = await update({}, firstEtag).catch(error => {
        if (!hasStatus(error, 412)) throw error
      })
      check(!saved, '오래된 일정이 저장되었습니다')
    })
    await run('일반 일정 종일 전환', async () => {
      const day = input.start.slice(0, 10)
      const entry = await update({ allDay: true, start: day, end: addDays(day, 1) })
      check(entry.allDay, '종일 전환이 반영되지 않았습니다')
    })
  } finally {
    await run('일반 시험 일정 삭제', () => client.remove(calendarId, id, etag)).catch(recorded)
  }
}
