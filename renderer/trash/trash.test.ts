import { expect, test } from 'vitest'
import { readTrash, type TrashApi } from './read-trash.ts'
import { remaining, sessionTimes } from './trash-labels.ts'

test('the newest deletion comes first; at the same instant sessions, then items, then pictures', async () => {
  const listing = (...records: object[]) => ({ trashed: async () => records })
  const api = {
    sessions: listing(
      { id: 'a', discardedAt: '2' },
      { id: 'b', stoppedAt: '1' },
      { id: 'c', startedAt: '0' },
    ),
    items: listing({ id: 'a', deletedAt: '2' }),
    images: listing({ id: 'b', deletedAt: '3' }, { id: 'a', deletedAt: '2' }),
  }
  const keys = (await readTrash(api as unknown as TrashApi)).map(row => row.key)
  expect(keys).toEqual(['image:b', 'session:a', 'item:a', 'image:a', 'session:b', 'session:c'])
})

test.each([
  [null, /– · 0분$/],
  ['2026-03-02T09:59:29Z', /\d · 59분$/],
  ['2026-03-02T10:29:30Z', /\d · 1시간 30분$/],
])('a session that stopped at %s has its duration', (stoppedAt, text) => {
  expect(sessionTimes({ startedAt: '2026-03-02T09:00:00Z', stoppedAt })).toMatch(text)
})

test('the days that are left are rounded up', () => {
  const at = '2026-03-02T09:00:00Z'
  expect(remaining(at, Date.parse(at) - 1)).toBe('1일 뒤 영구 삭제')
  expect(remaining(at, Date.parse(at))).toBe('오늘 영구 삭제')
})
