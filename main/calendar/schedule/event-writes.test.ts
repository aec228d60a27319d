import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import type { CalendarEntry, EventInput } from '#shared/records/calendar.ts'
import { CONFLICT } from './checks.ts'
import { connected, googleHour, hourOn, inputOf, invitation, ME, meeting } from './testing.ts'

const daily = { ...googleHour(2), recurrence: ['RRULE:FREQ=DAILY;COUNT=3'] }

test.each<[string, Partial<EventInput>]>([
  ['a plain event', { title: ' 회의 ', start: '2026-03-02T09:00:00.750+09:00' }],
  ['an all-day event', { allDay: true, start: '2026-03-02', end: '2026-03-04' }],
  ['a series', { repeat: { frequency: 'WEEKLY', interval: 1, count: 3 }, timeZone: 'Asia/Tokyo' }],
  ['an event with oneself among the guests', { guests: ['Mina@example.com', ME] }],
])('creating %s again after a lost answer makes no second one', async (_, fields) => {
  const { google, me, client } = await connected()
  const request = randomUUID()
  const create = (input = meeting(fields)) => client.create(ME, request, input)
  void google.faults.dropAnswer(/^POST /)
  await expect(create()).rejects.toThrow()

  const { id } = await create()
  expect(me.events(ME)).toMatchObject([{ id, summary: '회의' }])
  await expect(create(meeting({ ...fields, title: '다른 회의' }))).rejects.toThrow(
    '이미 생성된 일정의 내용이 다릅니다',
  )
  me.delete(ME, id)
  await expect(create()).rejects.toMatchObject({ status: 412 })
  expect(me.events(ME)).toEqual([])
})

test('invalid input or a read-only calendar writes nothing', async () => {
  const { me, client, writes } = await connected()
  const refused: [Partial<EventInput>, string][] = [
    [{ allDay: undefined }, '잘못된 일정입니다'],
    [{ title: ' ' }, '잘못된 캘린더 입력'],
    [{ title: '가'.repeat(1001) }, '잘못된 캘린더 입력'],
    [{ allDay: true }, '날짜와 시간을'],
    [{ end: meeting().start }, '종료는 시작 이후로'],
    [{ allDay: true, start: '2026-01-01', end: '2027-01-03' }, '종료는 시작 이후로'],
    [{ timeZone: 'Asia/Nowhere' }, '시간대를 확인하세요'],
    [{ guests: ['mina'] }, '참석자 이메일을'],
  ]
  for (const [fields, message] of refused) {
    await expect(client.create(ME, randomUUID(), meeting(fields))).rejects.toThrow(message)
  }
  await expect(client.create(ME, 'request', meeting())).rejects.toThrow('잘못된 생성 요청입니다')
  const { id } = me.addCalendar({ summary: '공휴일', accessRole: 'reader' })
  await expect(client.create(id, randomUUID(), meeting())).rejects.toThrow('이 캘린더에 접근할 수 없습니다')
  await expect(client.remove(ME, '..', '"1"')).rejects.toThrow('잘못된 캘린더 식별자입니다')
  expect(writes()).toEqual([])
})

test('an event can be changed to all-day and back, and stays untitled when it is only moved', async () => {
  const { me, client, march } = await connected()
  const { id } = me.insert(ME, googleHour(2))
  const change = async (fields: Partial<EventInput>) => {
    const [entry] = await march()
    await client.update(ME, entry!.id, entry!.etag, { ...inputOf(entry!), ...fields })
    return me.event(ME, id!)
  }
  expect((await change({ allDay: true, start: '2026-03-03', end: '2026-03-04' })).start).toEqual({
    date: '2026-03-03',
  })
  const timed = await change({ allDay: false, ...hourOn(4) })
  expect(timed).toMatchObject(googleHour(4))
  expect(timed.summary).toBeUndefined()
  expect((await change({ title: '회의' })).summary).toBe('회의')
})

test('formatted notes are shown as plain text, and stored as such only once they are edited', async () => {
  const { me, client, march } = await connected()
  const description = '<b>준비물</b><br><a href="https://example.com/a">자료</a>'
  const { id } = me.insert(ME, { ...googleHour(2), description })
  const save = async (fields: Partial<EventInput>) => {
    const [entry] = await march()
    await client.update(ME, entry!.id, entry!.etag, { ...inputOf(entry!), ...fields })
    return me.event(ME, id!).description
  }
  expect((await march())[0]!.description).toBe('준비물\n자료 (https://example.com/a)')
  expect(await save({ title: '회의' })).toBe(description)
  expect(await save({ description: '준비물 없음' })).toBe('준비물 없음')
})

test.each([
  ['<p> 대신 <div>, a<b & c>d, &lt;', '&lt;p&gt; 대신 &lt;div&gt;, a&lt;b &amp; c&gt;d, &amp;lt;'],
  ['2 < 3 & 4 > 3, 민아 <mina@example.com>\n', '2 < 3 & 4 > 3, 민아 <mina@example.com>\n'],
])('notes typed as %j are read back as such', async (description, stored) => {
  const { me, client } = await connected()
  const entry = await client.create(ME, randomUUID(), meeting({ description }))
  expect(me.event(ME, entry.id).description).toBe(stored)
  expect(entry.description).toBe(description)
})

test('a flight keeps the zone of its landing when its title is changed', async () => {
  const { me, client, march } = await connected()
  const flight = { ...googleHour(2), end: { ...googleHour(2, 20).end, timeZone: 'America/Los_Angeles' } }
  const { id } = me.insert(ME, flight)
  const [entry] = await march()
  await client.update(ME, entry!.id, entry!.etag, { ...inputOf(entry!), title: '비행' })
  expect(me.event(ME, id!)).toMatchObject({ summary: '비행', ...flight })
})

test('guests who stay keep their replies, and mail goes out only when there are guests', async () => {
  const { me, client, writes } = await connected()
  const { id } = await client.create(ME, randomUUID(), meeting())
  const attendees = [ME, 'Mina@example.com', 'jun@example.com'].map(email => ({
    email,
    responseStatus: 'accepted',
  }))
  const { etag } = me.patch(ME, id, { attendees })

  const saved = await client.update(
    ME,
    id,
    etag!,
    meeting({ guests: ['MINA@example.com', 'bom@example.com'] }),
  )
  expect(
    saved.attendees.map(({ email, responseStatus }) => `${email.toLowerCase()} ${responseStatus}`),
  ).toEqual([`${ME} accepted`, 'mina@example.com accepted', 'bom@example.com needsAction'])
  await client.remove(ME, id, saved.etag)
  expect(writes().map(write => write.query.sendUpdates)).toEqual(['none', 'all', 'all'])
})

test.each(['PATCH', 'DELETE'])(
  'a change made elsewhere survives a %s, however late it comes',
  async method => {
    const { google, me, client } = await connected()
    const { id, etag } = await client.create(ME, randomUUID(), meeting())
    const write = () =>
      method === 'PATCH' ? client.update(ME, id, etag, meeting()) : client.remove(ME, id, etag)
    const held = google.faults.hold(call => call.method === method)
    const racing = write()
    const goOn = await held
    me.patch(ME, id, { summary: '다른 곳' })
    goOn()

    await expect(racing).rejects.toMatchObject({ status: 412, message: CONFLICT })
    await expect(write()).rejects.toMatchObject({ status: 412, message: CONFLICT })
    expect(me.events(ME)).toMatchObject([{ summary: '다른 곳' }])
  },
)

test('an event that is deleted elsewhere during its deletion counts as deleted, and is not changed', async () => {
  const { google, me, client, march } = await connected()
  const attempt = async (method: string, write: (entry: CalendarEntry) => Promise<unknown>) => {
    const master = me.insert(ME, daily)
    const [entry] = await march()
    const held = google.faults.hold(call => call.method === method)
    const racing = write(entry!)
    const goOn = await held
    me.delete(ME, master.id!)
    goOn()
    return racing
  }
  const series = ({ id, etag, seriesId }: CalendarEntry, input: EventInput | null) => {
    const [master] = me.events(ME)
    const change = { scope: 'all', masterId: seriesId!, masterEtag: master!.etag!, input } as const
    return client.changeSeries(ME, id, etag, { ...change, requestId: randomUUID() })
  }
  await attempt('DELETE', entry => client.remove(ME, entry.id, entry.etag))
  await attempt('DELETE', entry => series(entry, null))
  google.patchOfDeleted = 410
  await expect(attempt('PATCH', entry => client.update(ME, entry.id, entry.etag, meeting()))).rejects.toThrow(
    '일정이 삭제되었습니다',
  )
})

test('an occurrence is changed or deleted alone; its rule and its master are not', async () => {
  const { me, client, march, starts } = await connected()
  const master = me.insert(ME, daily)
  const [first, second] = await march()
  await expect(client.remove(ME, master.id!, master.etag!)).rejects.toThrow('여기에서 수정할 수 없습니다')
  await expect(client.update(ME, first!.id, first!.etag, meeting({ repeat: null }))).rejects.toThrow(
    '반복 규칙은 전체',
  )
  await client.update(ME, first!.id, first!.etag, meeting(hourOn(2, 14)))
  await client.remove(ME, second!.id, second!.etag)
  expect(starts()).toEqual(['02 14', '04 09'])
})

test.each(['one occurrence', 'the series'])(
  'a reply for %s can be repeated after a lost answer',
  async scope => {
    const { google, me, client, march, writes } = await connected()
    const master = me.insert(ME, { ...daily, ...invitation })
    const { id, etag } = (await march())[1]!
    const series = scope === 'the series' ? { masterId: master.id!, masterEtag: master.etag! } : {}
    const reply = (status: 'accepted' | 'declined') => client.respond(ME, id, etag, { status, ...series })
    void google.faults.dropAnswer(/^PATCH /)
    await expect(reply('accepted')).rejects.toThrow()

    await reply('accepted')
    await expect(reply('declined')).rejects.toThrow(CONFLICT)
    const others = scope === 'the series' ? 'accepted' : 'needsAction'
    const replies = (await march()).map(entry => entry.attendees.find(guest => guest.self)?.responseStatus)
    expect(replies).toEqual([others, 'accepted', others])
    expect(writes()).toHaveLength(1)
  },
)

test('a reply for an occurrence whose series has moved to another hour counts as a conflict', async () => {
  const { me, client, march } = await connected()
  const master = me.insert(ME, { ...daily, ...invitation })
  const { id, etag } = (await march())[1]!
  me.patch(ME, master.id!, googleHour(2, 11))
  await expect(client.respond(ME, id, etag, { status: 'accepted' })).rejects.toThrow(CONFLICT)
})

test('a reply is sent with all guests of the event; the organizer can’t reply', async () => {
  const { me, client } = await connected()
  const invited = me.insert(ME, { ...googleHour(2), ...invitation })
  expect(await client.respond(ME, invited.id!, invited.etag!, { status: 'tentative' })).toMatchObject({
    etag: me.event(ME, invited.id!).etag,
    attendeesOmitted: false,
    attendees: [{ responseStatus: 'accepted' }, { responseStatus: 'tentative', self: true }],
  })
  const own = me.insert(ME, googleHour(3))
  await expect(client.respond(ME, own.id!, own.etag!, { status: 'accepted' })).rejects.toThrow(
    '참석 응답할 수 없습니다',
  )
})
