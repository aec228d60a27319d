import { randomBytes, randomUUID } from 'node:crypto'
import type { GoogleCalendarClient } from '../ledger/google-calendar-client.ts'
import { check, checkEqual, type RunStep, secondsAfter } from './steps.ts'

const NOT_FOUND = '시험 이벤트를 찾지 못했습니다'
const RENAMED = '오르바넬 개명 시험'
const DESCRIPTION = '자동으로 삭제됩니다'
const EDITED = '한 줄 수정 시험'

export async function probeLedger(client: GoogleCalendarClient, now: Date, run: RunStep): Promise<void> {
  const sessionId = `probe-${randomUUID()}`
  const calendarId = await run('전용 캘린더 확보', () => client.ensureCalendar())
  const eventId = await run('이벤트 생성', () =>
    client.createEvent(calendarId, {
      sessionId,
      title: '오르바넬 연결 시험',
      description: DESCRIPTION,
      start: now.toISOString(),
      end: secondsAfter(now, 60),
    }),
  )

  async function readBack(checkText: (summary?: string | null, description?: string | null) => void) {
    const event = await client.readEvent(calendarId, eventId)
    checkText(event?.summary, event?.description)
    // Google returns a time in the calendar's zone, so the texts differ.
    check(Date.parse(event?.start?.dateTime ?? '') === now.getTime(), '시작 시각이 바뀌었습니다')
    check(event?.extendedProperties?.private?.orvanelSessionId === sessionId, 'sessionId가 지워졌습니다')
  }

  await run('sessionId로 조회', async () => {
    checkEqual(await client.findEventBySessionId(calendarId, sessionId), eventId)
  })
  await run('제목만 고쳐 쓰기', async () => {
    check(await client.updateEventTitle(calendarId, eventId, RENAMED), NOT_FOUND)
    await readBack((summary, description) => {
      check(summary === RENAMED, `제목 ${summary ?? '없음'}`)
      check(description === DESCRIPTION, '설명이 바뀌었습니다')
    })
    return '설명·시각·sessionId 보존'
  })
  await run('설명만 고쳐 쓰기', async () => {
    check(await client.updateEventText(calendarId, eventId, { description: EDITED }), NOT_FOUND)
    await readBack((summary, description) => {
      check(description === EDITED, '설명이 바뀌지 않았습니다')
      check(summary === RENAMED, '제목이 바뀌었습니다')
    })
    return '제목·시각·sessionId 보존'
  })
  await run('없는 이벤트 제목 고쳐 쓰기', async () => {
    const written = await client.updateEventTitle(calendarId, randomBytes(16).toString('hex'), '없는 이벤트')
    check(!written, '없는 이벤트에 제목을 썼습니다')
    return '되살리지 않음'
  })
  await run('시험 이벤트 삭제', async () => check(await client.deleteEvent(calendarId, eventId), NOT_FOUND))
  await run('지운 이벤트 다시 지우기', async () => {
    check(!(await client.deleteEvent(calendarId, eventId)), '지운 이벤트를 다시 지웠다고 답했습니다')
    check((await client.ensureCalendar()) === calendarId, '전용 캘린더가 바뀌었습니다')
    return '없던 것으로 처리'
  })
}
