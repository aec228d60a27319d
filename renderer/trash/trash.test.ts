import { expect, test, vi } from 'vitest'
import { readTrash, type TrashApi } from './read-trash.ts'
import { remaining, sessionTimes } from './trash-labels.ts'
import { TrashModel } from './trash-model.ts'

test('the newest deletion comes first; if the times are equal, sessions, then items, then pictures', async () => {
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

/** Opens a trash with an item, a session and a picture, in that order. The picture's row stays after its purge. */
async function openTrash() {
  let items = [{ id: 'item', deletedAt: '3' }]
  const api = {
    items: {
      trashed: vi.fn(async () => items),
      async purge() {
        items = []
      },
    },
    sessions: { trashed: async () => [{ id: 'session', discardedAt: '2' }], purge: vi.fn() },
    images: {
      trashed: async () => [{ id: 'image', deletedAt: '1' }],
      purge: vi.fn(async (_entries: object[]) => ({
        purged: ['image'],
        skipped: [] as string[],
        pending: [] as string[],
      })),
    },
  }
  const trash = new TrashModel(api as unknown as TrashApi)
  await trash.load()
  return { api, trash, rows: trash.state.rows!, kinds: () => trash.state.rows?.map(row => row.kind) }
}

test('a read that answers late doesn’t restore purged rows', async () => {
  const { api, trash, rows, kinds } = await openTrash()
  const late = Promise.withResolvers<{ id: string; deletedAt: string }[]>()
  api.items.trashed.mockReturnValueOnce(late.promise)
  const reading = trash.load()
  await trash.purge([rows[0]!])
  late.resolve([{ id: 'item', deletedAt: '3' }])
  await reading
  expect(kinds()).toEqual(['session', 'image'])
})

test('emptying the trash stops at the first failure: rows above it are purged, rows below it stay', async () => {
  const { api, trash, kinds } = await openTrash()
  api.images.trashed = async () => ['4', '1'].map(deletedAt => ({ id: `image ${deletedAt}`, deletedAt }))
  api.images.purge.mockResolvedValue({ purged: ['image 4'], skipped: [], pending: [] })
  api.sessions.purge.mockRejectedValue(new Error('캘린더 일정을 지우는 중입니다'))
  await trash.load()
  expect(await trash.purge(trash.state.rows!)).toBe(false)
  expect([kinds(), trash.state.actionError]).toEqual([['session', 'image'], '캘린더 일정을 지우는 중입니다'])
  expect(api.images.purge.mock.calls).toEqual([[[{ id: 'image 4', seenDeletedAt: '4' }]]])
})

test('pictures are purged in batches, all at once, so that they share one time-out and one notice', async () => {
  const { api, trash } = await openTrash()
  const pictures = Array.from({ length: 201 }, (_, at) => ({ id: `${at}`, deletedAt: '1' }))
  api.images.trashed = async () => pictures
  await trash.load()
  const last = Promise.withResolvers<void>()
  api.images.purge.mockImplementation(async entries => {
    if (entries.length === 1) last.resolve()
    await last.promise
    return { purged: [], skipped: entries.length === 1 ? [] : ['0'], pending: ['200'] }
  })
  await trash.purge(trash.state.rows!)
  const asked: unknown[][] = api.images.purge.mock.calls.map(([entries]) => entries)
  expect(asked.map(entries => entries.length)).toEqual([100, 100, 1])
  expect(asked[2]).toEqual([{ id: '200', seenDeletedAt: '1' }])
  expect(trash.state.notice).toContain('다른 기기에서 바뀐')
})

test('a skipped picture stays with a notice; a purged one disappears before its row is deleted', async () => {
  const { api, trash, rows, kinds } = await openTrash()
  api.images.purge.mockResolvedValueOnce({ purged: [], skipped: ['image'], pending: [] })
  await trash.purge([rows[2]!])
  expect([kinds()?.length, trash.state.notice]).toEqual([3, expect.stringContaining('다른 기기에서 바뀐')])
  await trash.purge([rows[2]!])
  expect([kinds(), trash.state.notice]).toEqual([['item', 'session'], ''])
})

test.each([
  [null, /– · 0분$/],
  ['2026-03-02T09:59:29Z', /\d · 59분$/],
  ['2026-03-02T10:29:30Z', /\d · 1시간 30분$/],
])('a session that stopped at %s has its duration', (stoppedAt, text) => {
  expect(sessionTimes({ startedAt: '2026-03-02T09:00:00Z', stoppedAt })).toMatch(text)
})

test('the remaining days are rounded up', () => {
  const at = '2026-03-02T09:00:00Z'
  expect(remaining(at, Date.parse(at) - 1)).toBe('1일 뒤 영구 삭제')
  expect(remaining(at, Date.parse(at))).toBe('오늘 영구 삭제')
})
