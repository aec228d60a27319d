import { beforeEach, expect, test } from 'vitest'
import { refusalText } from '#shared/language/refusal.ts'
import { openTestItems, type TestItems } from './testing.ts'

let app: TestItems
beforeEach(async () => {
  app = await openTestItems()
})

const TAG = '3F2C1A9E-0b7d-4c55-9a11-6e2f0c8d4b21'

test.each([
  ['none at all', null],
  ['another spelling', `[ "${TAG}" ]`],
])('a stored tag list of %s stays as it is while the tags do', async (_, text) => {
  const { id } = await app.addTask('보고서')
  await app.db.execute('UPDATE items SET tag_ids = ? WHERE id = ?', [text, id])

  const item = await app.stored(id)
  await app.repo.update({ ...item, title: '긴 보고서' })
  expect(await app.rows('items')).toMatchObject([{ title: '긴 보고서', tag_ids: text }])
})

test('a damaged row is refused and left alone, except for what can be read as nothing', async () => {
  const { id } = await app.addTask('보고서')
  await app.db.execute("UPDATE items SET priority = 'high', kind = 'note', note_origin = '{' WHERE id = ?", [
    id,
  ])
  const item = await app.stored(id)
  expect(item).toMatchObject({ priority: null })
  expect(item).not.toHaveProperty('noteOrigin')

  await app.db.execute("UPDATE items SET tag_ids = '[1]' WHERE id = ?", [id])
  await expect(app.repo.list()).rejects.toThrow(refusalText('tagsDamaged'))
  expect(await app.rows('items')).toMatchObject([{ tag_ids: '[1]', note_origin: '{' }])
})

test('an update that names neither state nor tags keeps both, and never the origin or the creation', async () => {
  const noteOrigin = {
    version: 1,
    noteId: 'n',
    bodyRevision: 'a'.repeat(64),
    start: 0,
    end: 1,
    quote: '글',
  } as const
  const { stateId, tagIds, ...item } = await app.addTask('보고서', {
    stateId: 's',
    tagIds: [TAG],
    noteOrigin,
  })
  const { noteOrigin: _, ...other } = item
  await app.repo.update({ ...other, title: '새 제목', createdAt: '2020' })
  expect(await app.stored(item.id)).toEqual({ ...item, title: '새 제목', stateId, tagIds })
})

test('the first device to close a round keeps its row', async () => {
  const { id: itemId } = await app.addTask('운동')
  const first = { id: 'a', itemId, completedAt: '2026-03-02T09:00:00.000Z', round: '2026-03-02' }
  await app.repo.addCompletion(first)
  await app.repo.addCompletion({ ...first, id: 'b', completedAt: '2026-03-02T10:00:00.000Z' })
  expect(await app.repo.completions(itemId)).toEqual([first])
})
