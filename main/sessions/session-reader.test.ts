import { expect, test } from 'vitest'
import type { Segment, TaskInterval } from '#shared/records/session.ts'
import { readSegments, readTaskIntervals, type SessionRow, toSession } from './session-reader.ts'

const at = (minute: number, ms = 0) => new Date(Date.UTC(2026, 2, 2, 9, minute, 0, ms)).toISOString()

const segment = (from: number, to: number | null, given: Partial<Segment> = {}): Segment => ({
  ...{ startedAt: at(from), stoppedAt: to === null ? null : at(to) },
  ...{ workspaceId: null, workspaceName: null, source: 'selected' as const, ...given },
})
const interval = (from: number, to: number | null, given: Partial<TaskInterval> = {}): TaskInterval => ({
  ...{ itemId: 'task', title: 'Read', startedAt: at(from), stoppedAt: to === null ? null : at(to), ...given },
})
const many = (count: number) => Array.from({ length: count }, () => segment(0, 0))

test.each<[string, unknown]>([
  ['none', []],
  ['too many', many(10_001)],
  ['no list', { length: 1 }],
  ['one ends before it begins', [segment(5, 0)]],
  ['a gap', [segment(0, 5), segment(6, 9)]],
  ['the same moment written differently', [segment(0, 5), segment(5, 9, { startedAt: '2026-03-02T09:05Z' })]],
  ['an open one in the middle', [segment(0, null), segment(5, 9)]],
  ['a vesk without its name', [segment(0, 5, { workspaceId: 'vesk' })]],
  ['an unknown source', [segment(0, 5, { source: 'guessed' as never })]],
  ['something else', [null]],
])('stretches are refused: %s', (_, segments) => {
  expect(() => readSegments(JSON.stringify(segments))).toThrow('세션 시간 배분을 읽지 못했습니다')
})

test('segments are read as they were written, up to ten thousand', () => {
  const written = [segment(0, 5, { workspaceId: 'vesk', workspaceName: '논문' }), segment(5, null)]
  expect(readSegments(JSON.stringify(written))).toEqual(written)
  expect(readSegments(JSON.stringify(many(10_000)))).toHaveLength(10_000)
})

const completed = { startedAt: at(0), stoppedAt: at(30), status: 'completed' } as const
const active = { startedAt: at(0), stoppedAt: null, status: 'active' } as const

test.each<[string, unknown, Parameters<typeof readTaskIntervals>[1]]>([
  ['one begins before the last has ended', [interval(0, 5), interval(4, 9)], completed],
  ['before the session', [interval(-1, 5)], completed],
  ['after the session', [interval(31, 32)], completed],
  ['beyond the session', [interval(5, 31)], completed],
  ['an open one in a finished session', [interval(5, null)], completed],
  ['an open one in the middle', [interval(0, null), interval(5, 9)], active],
  ['a time without milliseconds', [interval(0, 5, { startedAt: '2026-03-02T09:00:00Z' })], completed],
  ['a blank title', [interval(0, 5, { title: ' ' })], completed],
  ['no task', [interval(0, 5, { itemId: '' })], completed],
  ['a session that ends before it begins', [], { ...completed, stoppedAt: at(-1) }],
  ['a running session with an end', [], { ...active, stoppedAt: at(1) }],
  ['a session without a readable start', [], { ...active, startedAt: 'then' }],
])('task times are refused: %s', (_, intervals, session) => {
  expect(() => readTaskIntervals(JSON.stringify(intervals), session)).toThrow(
    '작업 수행 구간을 읽지 못했습니다',
  )
})

test('task intervals may touch, and the last may still be open', () => {
  for (const [intervals, session] of [
    [[interval(0, 5), interval(5, 30)], completed],
    [[interval(0, 5), interval(5, null)], active],
    [[], completed],
  ] as const) {
    expect(readTaskIntervals(JSON.stringify(intervals), session)).toEqual(intervals)
  }
})

const row: SessionRow = {
  ...{ id: 'session', groupId: 'group', segments: JSON.stringify([segment(0, 30)]), taskIntervals: null },
  ...{ workspaceId: null, workspaceName: '회사', ...completed },
  ...{ log: '', originDeviceId: 'here', discardedAt: null },
}

test('a group session and its segments have to agree', () => {
  const { taskIntervals: _, discardedAt: __, ...session } = row
  expect(toSession(row)).toEqual({ ...session, segments: [segment(0, 30)] })
  expect(() => toSession({ ...row, segments: null })).toThrow('그룹 세션의 시간 배분을 읽지 못했습니다')
  for (const change of [{ groupId: null }, { workspaceId: 'vesk' }, { stoppedAt: '2026-03-02T09:30Z' }]) {
    expect(() => toSession({ ...row, ...change })).toThrow('세션과 시간 배분이 일치하지 않습니다')
  }
})
