import { expect, test } from 'vitest'
import type { EventPatch } from '#local/google/event-fields.ts'
import type { EventInput, SeriesChange } from '#shared/records/calendar.ts'
import { CONFLICT } from './checks.ts'
import { connected, googleHour, hourOn, ME } from './testing.ts'
import { trimmed } from './trimmed.ts'

/** A series that begins on Monday, 2 March, at 09:00. */
async function withSeries(rule = 'WEEKLY;COUNT=5', fields: EventPatch = {}) {
  const world = await connected()
  const recurrence = [`RRULE:FREQ=${rule}`]
  const { id } = world.me.insert(ME, { summary: '회의', ...googleHour(2), recurrence, ...fields })
  let count = 0
  const loseWrite = (nth: number) =>
    void world.google.faults.dropAnswer(call => call.method !== 'GET' && ++count === nth)
  return { ...world, id: id!, loseWrite }
}

const later = { ...hourOn(17, 14), title: '새 회의' }
const split = ['02 09', '09 09', '17 14', '24 14', '31 14']

test.each<[SeriesChange['scope'], Partial<EventInput> | null, lost: number, writes: number, string[]]>([
  ['following', later, 1, 3, split],
  ['following', later, 2, 3, split],
  ['following', later, 3, 3, split],
  ['following', { ...later, repeat: null }, 1, 3, ['02 09', '09 09', '17 14']],
  [
    'following',
    { allDay: true, start: '2026-03-16', end: '2026-03-17' },
    2,
    3,
    ['02 09', '09 09', '16', '23', '30'],
  ],
  ['following', { ...later, guests: [ME, 'mina@example.com'] }, 1, 3, split],
  ['following', null, 1, 1, ['02 09', '09 09']],
  ['all', later, 1, 1, ['03 14', '10 14', '17 14', '24 14', '31 14']],
  ['all', { ...later, guests: [ME], repeat: null }, 1, 1, ['03 14']],
  ['all', null, 1, 1, []],
])(
  '"%s" with %j is applied once when the answer to write %i is lost',
  async (scope, edit, lost, count, result) => {
    const { me, seriesChange, loseWrite, starts, writes, march } = await withSeries()
    const { save } = await seriesChange(16, scope, edit)
    loseWrite(lost)
    await expect(save()).rejects.toThrow()

    const answer = await save()
    expect(await save()).toEqual(answer)
    expect(starts()).toEqual(result)
    expect(writes()).toHaveLength(count)
    expect(me.events(ME)).toHaveLength((scope === 'following' ? 1 : 0) + (edit ? 1 : 0))
    expect((await march()).filter(entry => entry.pendingSplit)).toEqual([])
  },
)

test('an unfinished split can be finished later without the original request', async () => {
  const { client, seriesChange, loseWrite, starts, march } = await withSeries()
  const { save, change } = await seriesChange(16, 'following', later)
  loseWrite(1)
  await expect(save()).rejects.toThrow()

  change.input!.title = '다른 회의'
  await expect(save()).rejects.toThrow('이미 시작한 반복 변경의 내용이 다릅니다')
  await expect((await seriesChange(24, 'all', { title: '먼저' })).save()).rejects.toThrow('마무리를 먼저')

  const { master } = await client.series(ME, (await march()).find(entry => entry.pendingSplit)!.id)
  const finished = await client.finishSeries(ME, master.id, master.etag)
  expect(await client.finishSeries(ME, master.id, master.etag)).toEqual(finished)
  expect(starts()).toEqual(split)
})

test.each<[SeriesChange['scope'], lost: number, finishes: boolean]>([
  ['following', 0, false],
  ['following', 1, false],
  ['following', 1, true],
  ['all', 1, false],
])(
  '"%s" is completed although Google trims the notes, with write %i lost (finished later: %s)',
  async (scope, lost, finishes) => {
    const { google, me, client, seriesChange, loseWrite, starts, march } = await withSeries()
    google.trimsTexts = true
    const { save } = await seriesChange(16, scope, { description: '안건\n', location: ' 3층' })
    if (lost) {
      loseWrite(lost)
      await expect(save()).rejects.toThrow()
    }
    const unfinished = (await march()).find(entry => entry.pendingSplit)
    if (finishes) {
      const { master } = await client.series(ME, unfinished!.id)
      await client.finishSeries(ME, master.id, master.etag)
    } else await save()
    expect(starts()).toEqual(['02 09', '09 09', '16 09', '23 09', '30 09'])
    expect((await march()).filter(entry => entry.pendingSplit)).toEqual([])
    expect(me.events(ME)).toHaveLength(scope === 'all' ? 1 : 2)
  },
)

test.each<[EventPatch, finishes: boolean]>([
  [{}, true],
  [{ description: '다른 안건' }, false],
])(
  'a split whose markers have only the strict hash, and whose new series got %j, is finished: %s',
  async (fields, finishes) => {
    const { me, seriesChange, loseWrite, starts } = await withSeries()
    const { save } = await seriesChange(16, 'following', { ...later, description: '안건' })
    loseWrite(1)
    await expect(save()).rejects.toThrow()
    const series = me.events(ME).find(event => event.extendedProperties?.private?.orvanelCalendarSplit)!
    const markers = Object.entries(series.extendedProperties!.private!).filter(([, text]) =>
      text.startsWith('{'),
    )
    expect(markers).toHaveLength(2)
    const former = markers.map(([name, text]) => {
      const { loose: _, ...marker } = JSON.parse(text)
      return [name, JSON.stringify(marker)]
    })
    me.patch(ME, series.id!, { ...fields, extendedProperties: { private: Object.fromEntries(former) } })

    if (finishes) await save()
    else await expect(save()).rejects.toThrow('이미 시작한 반복 변경의 내용이 다릅니다')
    if (finishes) expect(starts()).toEqual(split)
  },
)

test.each([
  ['previous', 1, googleHour(2, 10), '이전 반복이 다른 곳에서 변경되었습니다'],
  ['previous', 2, { recurrence: ['RRULE:FREQ=WEEKLY'] }, '이전 반복의 종료 조건이 변경되었습니다'],
  ['new', 1, { summary: '다른 곳' }, CONFLICT],
])('a split stops when the %s series was moved after write %i', async (which, lost, fields, message) => {
  const { me, id, client, seriesChange, loseWrite, writes } = await withSeries()
  const { save } = await seriesChange(16, 'following', later)
  loseWrite(lost)
  await expect(save()).rejects.toThrow()
  const newId = me.events(ME).find(event => event.id !== id)!.id!
  me.patch(ME, which === 'new' ? newId : id, fields)

  await expect(client.finishSeries(ME, newId, me.event(ME, newId).etag!)).rejects.toThrow(message)
  expect(writes()).toHaveLength(lost)
})

const mina = { email: 'mina@example.com', responseStatus: 'accepted' }

test.each<[string, EventPatch | null, string[]]>([
  ['answered by a guest', { attendees: [mina] }, split],
  ['cut shorter', { recurrence: ['RRULE:FREQ=WEEKLY;COUNT=1'] }, ['02 09', '17 14', '24 14', '31 14']],
  ['turned into one event', { recurrence: [] }, ['02 09', '17 14', '24 14', '31 14']],
  ['deleted', null, ['17 14', '24 14', '31 14']],
])('an interrupted split is finished after the old series was %s', async (_, fields, result) => {
  const { me, id, seriesChange, loseWrite, starts, march } = await withSeries()
  const { save } = await seriesChange(16, 'following', later)
  loseWrite(1)
  await expect(save()).rejects.toThrow()
  if (fields) me.patch(ME, id, fields)
  else me.delete(ME, id)

  await save()
  expect(starts()).toEqual(result)
  expect((await march()).filter(entry => entry.pendingSplit)).toEqual([])
})

test('the new series inherits guests, reminders and the video call, and has no title if the old one had none', async () => {
  const kept = { colorId: '5', conferenceData: { conferenceId: 'abc' }, reminders: { useDefault: true } }
  const attendees = [{ email: 'mina@example.com', responseStatus: 'accepted' }]
  const { me, seriesChange, writes } = await withSeries('WEEKLY', { summary: '', attendees, ...kept })
  const master = await (await seriesChange(16, 'following', hourOn(16, 14))).save()
  expect(me.event(ME, master!.id)).toMatchObject({ ...kept, attendees })
  expect(writes().map(write => write.query.sendUpdates)).toEqual(['all', 'all', 'none'])

  await (await seriesChange(23, 'all', hourOn(23, 15))).save()
  expect(me.events(ME).map(event => event.summary)).toEqual([undefined, undefined])
})

test('"following" on the first occurrence changes the whole series, and keeps its exceptions', async () => {
  const recurrence = ['RRULE:FREQ=WEEKLY;COUNT=5', 'EXDATE;TZID=Asia/Seoul:20260309T090000']
  const { me, seriesChange, starts } = await withSeries('', { recurrence })
  await (
    await seriesChange(2, 'following', { repeat: { frequency: 'WEEKLY', interval: 1, count: 3 } })
  ).save()
  expect(me.events(ME)).toHaveLength(1)
  expect(starts()).toEqual(['02 09', '16 09'])
})

test.each(['DAILY', 'WEEKLY;BYDAY=MO,TU,WE;BYSETPOS=1,2,3'])(
  'a day cut off a %s series stays away at an earlier hour',
  async rule => {
    const { seriesChange, starts } = await withSeries(rule)
    await (await seriesChange(4, 'following', null)).save()
    await (await seriesChange(3, 'all', hourOn(3, 8))).save()
    expect(starts()).toEqual(['02 08', '03 08'])
  },
)

const EXDATE = 'EXDATE;TZID=Asia/Seoul:20260309T090000'
const RDATE = 'RDATE;TZID=Asia/Seoul:20260311T090000'

test.each<[string, string[], Partial<EventInput>, string[]]>([
  ['another hour', ['RRULE:FREQ=WEEKLY;COUNT=3', EXDATE, RDATE], hourOn(16, 14), ['02 14', '11 14', '16 14']],
  [
    'all day',
    ['RRULE:FREQ=WEEKLY;COUNT=3', EXDATE, RDATE],
    { allDay: true, start: '2026-03-16', end: '2026-03-17' },
    ['02', '11', '16'],
  ],
  [
    'Tuesday',
    ['RRULE:FREQ=WEEKLY;UNTIL=20260330T000000Z'],
    hourOn(17),
    ['03 09', '10 09', '17 09', '24 09', '31 09'],
  ],
  ['Sunday', ['RRULE:FREQ=WEEKLY;WKST=SU;UNTIL=20260316T145959Z'], hourOn(15), ['01 09', '08 09', '15 09']],
])(
  'a series moved to %s ends where it did, and its cancelled day stays away',
  async (_, recurrence, edit, result) => {
    const { seriesChange, starts } = await withSeries('', { recurrence })
    await (await seriesChange(16, 'all', edit)).save()
    expect(starts()).toEqual(result)
  },
)

test.each<SeriesChange['scope']>(['all', 'following'])(
  'an all-day series that gets a time for "%s" on a journey keeps its days and takes the zone of that time',
  async scope => {
    const day = { start: { date: '2026-03-02' }, end: { date: '2026-03-03' } }
    const recurrence = ['RRULE:FREQ=WEEKLY;BYDAY=MO;UNTIL=20260323', 'EXDATE;VALUE=DATE:20260309']
    const { me, seriesChange } = await withSeries('', { ...day, recurrence })
    const evening = { start: '2026-03-16T20:00:00-04:00', end: '2026-03-16T21:00:00-04:00' }
    const edit = { allDay: false, ...evening, timeZone: 'America/New_York' }
    const master = await (await seriesChange(16, scope, edit)).save()
    expect(me.event(ME, master!.id).start!.timeZone).toBe('America/New_York')
    const instances = me.instances(ME, '2026-03-01T00:00:00Z', '2026-04-01T00:00:00Z')
    expect(instances.map(({ start }) => start!.date ?? new Date(start!.dateTime!).toISOString())).toEqual([
      scope === 'all' ? '2026-03-03T01:00:00.000Z' : '2026-03-02',
      '2026-03-17T00:00:00.000Z',
      '2026-03-24T00:00:00.000Z',
    ])
  },
)

test('an occurrence deleted individually stays deleted when the series moves', async () => {
  const { client, seriesChange, starts, march } = await withSeries('WEEKLY;COUNT=4')
  const { id, etag } = (await march())[1]!
  await client.remove(ME, id, etag)
  await (await seriesChange(16, 'all', hourOn(17, 14))).save()
  expect(starts()).toEqual(['03 14', '17 14', '24 14'])
  await (await seriesChange(17, 'all', { allDay: true, start: '2026-03-17', end: '2026-03-18' })).save()
  expect(starts()).toEqual(['03', '17', '24'])
})

test('a new title, given on an occurrence with its own times, doesn’t change the times of the series', async () => {
  const { me, seriesChange, starts, march } = await withSeries('WEEKLY;COUNT=3')
  const { id } = (await march())[1]!
  const day = { date: '2026-03-10', dateTime: null, timeZone: null }
  me.patch(ME, id, { start: day, end: { ...day, date: '2026-03-11' } })
  await (await seriesChange(10, 'all', { title: '새 회의' })).save()
  expect(starts()).toEqual(['02 09', '10', '16 09'])
  expect((await march()).map(({ title }) => title)).toEqual(Array(3).fill('새 회의'))
})

test.each([0, 1, 2])(
  'a new title for "all" reaches the moved occurrence on which it was given, also with write %i lost',
  async lost => {
    const { me, seriesChange, loseWrite, starts, march } = await withSeries('WEEKLY;COUNT=4')
    const [, second, third] = await march()
    me.patch(ME, second!.id, { ...googleHour(10, 14), location: '3층' })
    me.patch(ME, third!.id, { summary: '이번만' })
    const { save } = await seriesChange(10, 'all', { title: '새 회의' })
    if (lost) {
      loseWrite(lost)
      await expect(save()).rejects.toThrow()
    }
    await save()
    expect((await march()).map(({ title }) => title)).toEqual(['새 회의', '새 회의', '이번만', '새 회의'])
    expect((await march()).map(({ location }) => location)).toEqual(['', '3층', '', ''])
    expect(starts()).toEqual(['02 09', '10 14', '16 09', '23 09'])
  },
)

test('a new rule for "all", given on a moved occurrence, doesn’t write that one again, which would mail its guests', async () => {
  const { me, seriesChange, starts, march, writes } = await withSeries()
  me.patch(ME, (await march())[1]!.id, googleHour(10, 14))
  await (await seriesChange(10, 'all', { repeat: { frequency: 'WEEKLY', interval: 1, count: 3 } })).save()
  expect(starts()).toEqual(['02 09', '10 14', '16 09'])
  expect(writes()).toHaveLength(1)
})

test.each<[SeriesChange['scope'], Partial<EventInput> | null]>([
  ['all', hourOn(10, 14)],
  ['all', null],
  ['following', null],
])('"%s" with %j tells the guests of a single occurrence, too', async (scope, edit) => {
  const { me, seriesChange, march, writes } = await withSeries()
  me.patch(ME, (await march())[2]!.id, { attendees: [{ email: 'mina@example.com' }] })
  await (await seriesChange(9, scope, edit)).save()
  expect(writes().map(write => write.query.sendUpdates)).toEqual(['all'])
})

test.each([
  ['another day', hourOn(4, 14), ['03 14', '04 09', '05 09', '06 09']],
  ['another hour', hourOn(3, 15), ['02 15', '03 15', '04 15', '05 15']],
  ['its own hour', hourOn(3), ['02 09', '03 09', '04 09', '05 09']],
])(
  'a daily series moved to %s through an occurrence with its own time keeps one on each day',
  async (_, times, result) => {
    const { me, seriesChange, starts, march } = await withSeries('DAILY;COUNT=4')
    me.patch(ME, (await march())[1]!.id, googleHour(3, 14))
    await (await seriesChange(3, 'all', times)).save()
    expect(starts()).toEqual(result)
  },
)

test.each([
  ['with a new title', { title: '새 회의' }, ['03 14', '09 09', '16 09']],
  ['moved to another hour', hourOn(3, 15), ['02 15', '09 15', '16 15']],
  ['moved back', hourOn(2), ['02 09', '09 09', '16 09']],
])(
  'the times of a series after "following" on its first occurrence, which had been moved alone and is now %s',
  async (_, edit, result) => {
    const { me, seriesChange, starts, march } = await withSeries('WEEKLY;COUNT=3')
    me.patch(ME, (await march())[0]!.id, googleHour(3, 14))
    await (await seriesChange(3, 'following', edit)).save()
    expect(starts()).toEqual(result)
  },
)

test('the new series has the guests of the edited occurrence and the same first day of the week', async () => {
  const { me, seriesChange, march, writes } = await withSeries('WEEKLY;BYDAY=MO;WKST=SU;COUNT=5')
  me.patch(ME, (await march())[2]!.id, { attendees: [mina] })
  const master = await (await seriesChange(16, 'following', { title: '새 회의' })).save()
  const { attendees, recurrence } = me.event(ME, master!.id)
  expect([attendees!.map(({ email }) => email), writes()[0]!.query.sendUpdates]).toEqual([
    [mina.email],
    'all',
  ])
  expect(recurrence![0]!.split(';').sort().join(';')).toBe('BYDAY=MO;COUNT=3;RRULE:FREQ=WEEKLY;WKST=SU')
})

test('a series with an unreadable rule can move to another hour, but not to another day, nor be split', async () => {
  const { seriesChange, starts } = await withSeries('MONTHLY;BYDAY=MO;BYSETPOS=1,2;COUNT=2')
  await expect((await seriesChange(9, 'all', hourOn(10))).save()).rejects.toThrow(
    '날짜는 Google Calendar에서',
  )
  await expect((await seriesChange(9, 'following', hourOn(9, 14))).save()).rejects.toThrow(
    'Google Calendar에서 나누세요',
  )
  await (await seriesChange(9, 'all', hourOn(9, 14))).save()
  expect(starts()).toEqual(['02 14', '09 14'])
})

test('a series that was changed or deleted elsewhere is not written', async () => {
  const { me, id, seriesChange, writes } = await withSeries()
  const changes = [await seriesChange(16, 'all', later), await seriesChange(16, 'following', later)]
  const deletion = await seriesChange(16, 'all', null)
  me.patch(ME, id, { location: '3층' })
  for (const { save } of [...changes, deletion]) await expect(save()).rejects.toThrow(CONFLICT)
  me.delete(ME, id)
  for (const { save } of changes) await expect(save()).rejects.toThrow('일정이 삭제되었습니다')
  expect(await deletion.save()).toBeNull()
  expect(writes()).toEqual([])
})

test('a series with an incomplete guest list is changed as a whole, but not split', async () => {
  const { seriesChange } = await withSeries('WEEKLY', { attendeesOmitted: true })
  await expect((await seriesChange(16, 'following', later)).save()).rejects.toThrow('전체 참석자 명단을')
  await expect((await seriesChange(16, 'all', { guests: [] })).save()).rejects.toThrow('전체 참석자 명단을')
  expect(await (await seriesChange(16, 'all', { title: '새 회의' })).save()).toMatchObject({
    title: '새 회의',
  })
})

test('trimming ends the rule before the cut and removes later exceptions', () => {
  const timed = (...recurrence: string[]) =>
    trimmed({ ...googleHour(2), recurrence }, '2026-03-10T09:00:00+09:00')
  const exceptions = ['EXDATE:20260310T085959,20260310T090000', 'RDATE;TZID=UTC:20260310T000000']
  expect(timed('RRULE:COUNT=20;FREQ=DAILY', ...exceptions)).toEqual([
    'RRULE:FREQ=DAILY;UNTIL=20260309T235959Z',
    'EXDATE:20260310T085959',
  ])
  const recurrence = ['EXDATE;VALUE=DATE:20260309,20260310', 'RRULE:FREQ=DAILY;UNTIL=20261231']
  expect(trimmed({ start: { date: '2026-03-02' }, recurrence }, '2026-03-10')).toEqual([
    'EXDATE;VALUE=DATE:20260309',
    'RRULE:FREQ=DAILY;UNTIL=20260309',
  ])
  expect(() => timed('RRULE:FREQ=DAILY', 'RRULE:FREQ=WEEKLY')).toThrow('이 반복 규칙은')
  expect(() => timed('RRULE:FREQ=DAILY', 'EXRULE:FREQ=WEEKLY')).toThrow('이 반복의 예외는')
  expect(() => timed('RRULE:FREQ=DAILY', 'RDATE:20260305T000000Z/PT1H')).toThrow('반복 예외의 날짜를')
})
