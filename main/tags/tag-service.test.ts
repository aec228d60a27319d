import { beforeEach, expect, test } from 'vitest'
import { openTestItems, type TestItems } from '#main/items/testing.ts'
import { refusalText } from '#shared/language/refusal.ts'
import type { Item } from '#shared/records/item.ts'
import { TagService } from './tag-service.ts'

let app: TestItems
let tags: TagService
let item: Item
beforeEach(async () => {
  app = await openTestItems()
  tags = new TagService({ db: app.db, items: app.repo, images: app.images, clock: app.clock })
  item = await app.addTask('보고서')
})

const set = async (names: string[], keep: string[] = [], seen?: string[]) =>
  (await tags.setItem(item.id, { names, keep, seen: seen ?? (await app.stored(item.id)).tagIds })).tagIds
const names = async () => (await tags.list()).map(tag => tag.name).sort()

async function have(id: string, name: string, createdAt = '2026') {
  await app.db.execute('INSERT INTO tags (id, name, created_at, updated_at) VALUES (?, ?, ?, ?)', [
    ...[id, name, createdAt, createdAt],
  ])
  return id
}
const uuid = (n: number) => `3f2c1a9e-0b7d-4c55-9a11-${String(n).padStart(12, '0')}`

test('each name becomes one tag, in the order in which they were typed', async () => {
  const ids = await set([' Deep ', '급함', 'deep'])
  expect(await names()).toEqual(['deep', '급함'])
  expect(await set(['DEEP'], ids)).toEqual(ids)
  expect(await set(['새로'], [ids[1]!])).toEqual([ids[1], expect.any(String)])
  expect(await names()).toHaveLength(3)
})

test('tags with the same name from two devices appear as one', async () => {
  const [old, young] = [await have(uuid(2), '한글', '2025'), await have(uuid(1), '한글'.normalize('NFD'))]
  expect(await set(['한글'])).toEqual([old])
  await app.addTask('다른 기기의 일', { tagIds: [young] })
  expect(await tags.usage('한글')).toEqual({ items: 2, images: 0 })

  const seen = await tags.list()
  await tags.rename('한글', '새 이름', seen)
  expect(await names()).toEqual(['새 이름', '새 이름'])
  await expect(tags.remove('새 이름', seen)).rejects.toThrow('태그가 변경되었습니다. 다시 확인하세요')
  await tags.remove('새 이름', await tags.list())
  expect([await names(), (await app.stored(item.id)).tagIds]).toEqual([[], [old]])
  expect(await set(['다시'])).toHaveLength(1)
})

test('a list that another device wrote in capitals can be edited, and keeps its capitals', async () => {
  const id = (await have(uuid(10).replaceAll('1', 'a'), '급함')).toUpperCase()
  await app.repo.update({ ...item, tagIds: [id] })
  expect(await set(['급함'], [id.toLowerCase()])).toEqual([id])
  expect(await tags.usage('급함')).toEqual({ items: 1, images: 0 })
  expect(await set([], [], [id.toLowerCase()])).toEqual([])

  const capital = await have(uuid(11).toUpperCase(), '나중')
  expect(await set(['나중'])).toEqual([capital])
  expect(await set([], [capital])).toEqual([capital])
})

test('an item with more tags than allowed can be edited if at least one is removed', async () => {
  const all = Array.from({ length: 22 }, (_, n) => uuid(n))
  for (const [n, id] of all.entries()) await have(id, `태그 ${n}`)
  await app.repo.update({ ...item, tagIds: all })
  await expect(set([], all)).rejects.toThrow(refusalText('tagsDamaged'))
  expect(await set([], all.slice(1), all)).toEqual(all.slice(1))
})

test.each<[string, unknown, string]>([
  ['nothing', undefined, '태그를 확인하세요'],
  ['a stale view', { names: ['가'], keep: [], seen: [uuid(1)] }, '태그가 변경되었습니다'],
  ['an empty name', { names: [' '], keep: [], seen: [] }, '태그 이름은 1–40자로'],
  ['a long name', { names: ['가'.repeat(41)], keep: [], seen: [] }, '태그 이름은 1–40자로'],
  [
    '21 names',
    { names: Array.from({ length: 21 }, (_, n) => `${n}`), keep: [], seen: [] },
    '태그는 항목마다 20개까지',
  ],
  ['an id of nothing', { names: [], keep: ['x'], seen: [] }, refusalText('tagsDamaged')],
  ['a tag it does not have', { names: [], keep: [uuid(1)], seen: [] }, '태그가 변경되었습니다'],
  ['a tag too many for the account', { names: ['새로'], keep: [], seen: [] }, '태그는 계정마다 200개까지'],
])('refuses %s', async (_, input, sentence) => {
  for (let n = 0; n < 200; n++) await have(uuid(n), `태그 ${n}`)
  const before = await app.everything()
  await expect(tags.setItem(item.id, input as never)).rejects.toThrow(sentence)
  expect(await app.everything()).toEqual(before)
  expect(await set(['태그 7'])).toEqual([uuid(7)])
})

test('with too many tags in the account after a merge, existing ones can still be added and removed', async () => {
  for (let n = 0; n < 201; n++) await have(uuid(n), `태그 ${n}`)
  expect(await set(['태그 7', '태그 8'])).toEqual([uuid(7), uuid(8)])
  expect(await set([], [uuid(8)])).toEqual([uuid(8)])
})
