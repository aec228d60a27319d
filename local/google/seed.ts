import type { Google } from './google.ts'
import { clockTime, DAY } from './zones.ts'

/** Creates two accounts whose calendars contain, around this week, every kind of event that the app must show. */
export function seedGoogle(google: Google, today = new Date(), timeZone = 'Asia/Seoul') {
  const now = clockTime(today.getTime(), timeZone)
  const monday = now - ((new Date(now).getUTCDay() + 6) % 7) * DAY
  /** `day` is counted from this week's Monday. */
  const date = (day: number) => new Date(monday + day * DAY).toISOString().slice(0, 10)
  const at = (day: number, start: string, end: string) => ({
    start: { dateTime: `${date(day)}T${start}:00`, timeZone },
    end: { dateTime: `${date(day)}T${end}:00`, timeZone },
  })
  const days = (first: number, count = 1) => ({
    start: { date: date(first) },
    end: { date: date(first + count) },
  })

  const me = google.account('haneul@example.com', { timeZone, name: '김하늘' })
  const work = google.account('haneul.work@example.com', { timeZone, name: '김하늘 (회사)' })
  const seoyun = { email: 'seoyun@example.com', displayName: '박서윤' }
  const invitation = {
    organizer: seoyun,
    attendees: [
      { ...seoyun, responseStatus: 'accepted' },
      { email: me.email },
      { email: 'doyun@example.com', displayName: '이도윤', responseStatus: 'tentative' },
    ],
  }
  const own = [
    { summary: '아침 산책', ...at(-7, '07:30', '08:00'), recurrence: ['RRULE:FREQ=WEEKLY;BYDAY=MO,WE,FR'] },
    { summary: '주간 정리', ...at(-7, '17:00', '17:30'), recurrence: ['RRULE:FREQ=WEEKLY;WKST=SU;BYDAY=MO'] },
    { summary: '치과', location: '연남동', ...at(1, '15:00', '16:00') },
    {
      summary: '표지 시안 검토',
      description: '세 가지 안 중 하나 고르기',
      ...at(2, '11:00', '12:00'),
      ...invitation,
    },
    {
      summary: '독서 모임',
      ...at(-4, '19:30', '21:00'),
      recurrence: ['RRULE:FREQ=WEEKLY;BYDAY=TH'],
      ...invitation,
    },
    { summary: '출판인의 밤', ...at(4, '18:00', '20:00'), ...invitation, attendeesOmitted: true },
    { summary: '부산행 기차', ...at(5, '09:00', '11:40'), locked: true },
    { summary: '자리 비움', ...at(4, '13:00', '17:00'), eventType: 'outOfOffice' },
    { summary: '원고 마감', ...at(3, '18:00', '18:00') },
    { summary: '부산 여행', ...days(5, 2) },
    at(1, '12:00', '13:00'),
  ]
  for (const event of own) me.insert(me.email, event)

  const family = me.addCalendar({ summary: '가족', backgroundColor: '#f691b2' })
  me.share(family.id, work.email, 'reader')
  me.insert(family.id, { summary: '어머니 생신', ...days(9), recurrence: ['RRULE:FREQ=YEARLY'] })
  const busy = me.addCalendar({ summary: '박서윤', accessRole: 'freeBusyReader', backgroundColor: '#cabdbf' })
  me.insert(busy.id, { summary: '면담', ...at(2, '14:00', '15:00') })
  const sport = me.addCalendar({ summary: '운동', selected: false, backgroundColor: '#7bd148' })
  me.insert(sport.id, {
    summary: '수영',
    ...at(-6, '20:00', '21:00'),
    recurrence: ['RRULE:FREQ=WEEKLY;BYDAY=TU'],
  })

  const weekdays = ['RRULE:FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR']
  work.insert(work.email, { summary: '아침 회의', ...at(-7, '10:00', '10:15'), recurrence: weekdays })
  work.insert(work.email, { summary: '분기 계획', location: '3층 회의실', ...at(3, '14:00', '16:00') })
}
