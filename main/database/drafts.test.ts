import { expect, test } from 'vitest'
import { DraftStore } from './drafts.ts'
import { openTestDatabase } from './testing.ts'

const id = (digit: string) => `${digit}0000000-0000-4000-8000-000000000000`

test('drafts are kept by id until they are dropped', async () => {
  const drafts = new DraftStore(await openTestDatabase())
  await drafts.save(id('b'), 'Note', '{"text":"two"}')
  await drafts.save(id('a'), 'Task', '"one"')
  await drafts.save(id('b'), 'Note', '{"text":"three"}')
  expect(await drafts.list()).toMatchObject([
    { id: id('a'), label: 'Task', content: '"one"' },
    { id: id('b'), label: 'Note', content: '{"text":"three"}' },
  ])
  await drafts.save(id('a'), 'Task', null)
  expect((await drafts.list()).map(draft => draft.id)).toEqual([id('b')])
})

test.each([
  ['an id in capitals', id('A'), 'Note', '""'],
  ['a blank label', id('a'), ' ', '""'],
  ['a blank label on removal', id('a'), ' ', null],
  ['a label of 301 characters', id('a'), 'x'.repeat(301), '""'],
  ['content of more than 5,000,000 characters', id('a'), 'Note', `"${'x'.repeat(4_999_999)}"`],
  ['content that is no JSON', id('a'), 'Note', '{'],
])('%s is refused and changes nothing', async (_, draft, label, content) => {
  const drafts = new DraftStore(await openTestDatabase())
  await drafts.save(id('a'), 'Note', '"kept"')
  await expect(drafts.save(draft, label, content)).rejects.toThrow(
    content === '{' ? SyntaxError : '초안을 확인하세요',
  )
  expect(await drafts.list()).toMatchObject([{ content: '"kept"' }])
})

test('drafts of an earlier run count as left until the user knows about them', async () => {
  const db = await openTestDatabase()
  const before = new DraftStore(db)
  await before.save(id('a'), 'Note', '"unsaved"')
  await before.save(id('b'), 'Note', '"not chosen"', true)
  expect(await before.countLeft()).toBe(0)
  await new Promise(resolve => setTimeout(resolve, 5))
  const after = new DraftStore(db)
  await after.save(id('c'), 'Note', '"being written"')
  expect(await after.countLeft()).toBe(1)
  await after.acknowledge()
  expect([await after.countLeft(), (await after.list()).length]).toEqual([0, 3])
})
