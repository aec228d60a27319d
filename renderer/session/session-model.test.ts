import { expect, onTestFinished, test } from 'vitest'
import { setUiLocale } from '#shared/language/locale.ts'
import type { Segment, Session } from '#shared/records/session.ts'
import { vesk } from '#tests/support/records.ts'
import {
  allocationTotals,
  asSegments,
  canSplit,
  fromLocalTime,
  isOutdated,
  knownVesks,
  localTime,
  openEdit,
  split,
  withNewSegments,
} from './allocation.ts'
import { loggedVesks, taskTotals, withTitle } from './session-log.ts'

const at = (seconds: number) => new Date(Date.UTC(2026, 2, 12, 5, 0, 0) + seconds * 1000).toISOString()
const time = (seconds: number) => Date.parse(at(seconds))
const segment = (start: number, stop: number | null, id: string | null, name = id): Segment => ({
  startedAt: at(start),
  stoppedAt: stop === null ? null : at(stop),
  workspaceId: id,
  workspaceName: name,
  source: 'selected',
})
const session: Session = {
  id: 'session',
  groupId: 'magazine',
  segments: [
    segment(0, 5, null),
    segment(5, 65, 'spring', '봄호'),
    segment(65, 70, 'left', '떠난 베스크'),
    segment(70, null, 'spring', '봄호'),
  ],
  workspaceId: null,
  workspaceName: '잡지 일',
  startedAt: at(0),
  stoppedAt: null,
  log: null,
  status: 'active',
  originDeviceId: 'here',
}
const vesks = [
  vesk('talk', { name: '인터뷰', groupId: 'magazine' }),
  vesk('spring', { name: '봄호 편집', groupId: 'magazine' }),
  vesk('home'),
]

test.each([
  ['', '차례', '차례'],
  ['초고 , ,교정', '차례', '초고, 교정, 차례'],
  [' 초고 ,차례', '차례', ' 초고 ,차례'],
  ['경비 3,000원,2교', '차례', '경비 3,000원, 2교, 차례'],
  ['쉼표, 있는 제목', '쉼표, 있는 제목', '쉼표, 있는 제목, 쉼표, 있는 제목'],
])('the log “%s” with the title “%s”', (log, title, next) => {
  expect(withTitle(log, title)).toBe(next)
})

test('a group session suggests finished tasks of the group’s vesks and of the recorded ones', () => {
  expect(loggedVesks(session, vesks)).toEqual(['talk', 'spring', 'left'])
  expect(loggedVesks({ ...session, groupId: undefined, workspaceId: 'home' }, vesks)).toEqual(['home'])
  expect(loggedVesks({ ...session, groupId: undefined }, vesks)).toEqual([])
})

test('time is summed by task and by vesk, up to now', () => {
  // Time without a vesk has the same name in every language.
  setUiLocale('en-US')
  onTestFinished(() => setUiLocale('ko'))
  const interval = (itemId: string, start: number, stop: number | null) => ({
    itemId,
    title: `${itemId} ${start}`,
    startedAt: at(start),
    stoppedAt: stop === null ? null : at(stop),
  })
  const intervals = [interval('a', 0, 10), interval('b', 10, 15), interval('a', 15, null)]
  expect(taskTotals(intervals, time(20))).toEqual([
    { itemId: 'a', title: 'a 0', ms: 15_000 },
    { itemId: 'b', title: 'b 10', ms: 5000 },
  ])
  // The clock was set back to before the start.
  expect(taskTotals(intervals, time(0))[0]!.ms).toBe(10_000)
  expect(allocationTotals(session, time(80))).toEqual([
    { name: '베스크 구분 없음', ms: 5000 },
    { name: '봄호', ms: 70_000 },
    { name: '떠난 베스크', ms: 5000 },
  ])
})

test('edited segments get their ends from the next start, and the current names', () => {
  const edit = openEdit(session.segments!)
  const names = knownVesks(session, vesks)
  expect([...names]).toEqual([
    ['spring', '봄호 편집'],
    ['left', '떠난 베스크'],
    ['talk', '인터뷰'],
  ])
  const merged = edit.segments.toSpliced(2, 1)
  expect(allocationTotals({ segments: asSegments(merged, names)! }, time(80))).toEqual([
    { name: '베스크 구분 없음', ms: 5000 },
    { name: '봄호 편집', ms: 75_000 },
  ])
  expect(asSegments(merged.with(1, { startedAt: '', workspaceId: null }), names)).toBeNull()

  expect(isOutdated(edit, structuredClone(session))).toBe(false)
  const early = openEdit([...session.segments!.slice(0, 2), segment(65, null, 'left', '떠난 베스크')])
  const corrected = { ...early, segments: early.segments.slice(1) }
  const later = withNewSegments(corrected, session)
  expect(isOutdated(corrected, session)).toBe(true)
  expect(isOutdated(later, session)).toBe(false)
  expect(later.segments).toEqual(edit.segments.slice(1))
  const moved = { ...session, segments: session.segments!.with(3, segment(70, null, 'talk')) }
  expect(isOutdated(edit, moved)).toBe(true)
})

test.each([
  ['three seconds', 3000, 1],
  ['two seconds', 2000, 1],
  ['less', 1900, null],
])('splitting a segment of %s', (_, length, cut) => {
  const segments = [{ startedAt: at(0), workspaceId: 'spring' }]
  const now = time(0) + length
  expect(canSplit(segments, 0, now)).toBe(cut !== null)
  const cuts = cut === null ? [] : [{ startedAt: at(cut), workspaceId: 'spring' }]
  expect(split(segments, 0, now)).toEqual([...segments, ...cuts])
})

test('a time is converted to a field’s local time with seconds, and back', () => {
  const iso = new Date(2026, 2, 12, 14, 5, 9, 870).toISOString()
  expect(localTime(iso)).toBe('2026-03-12T14:05:09')
  expect(Date.parse(fromLocalTime('2026-03-12T14:05:09'))).toBe(Date.parse(iso) - 870)
  expect([localTime(''), fromLocalTime('')]).toEqual(['', ''])
})
