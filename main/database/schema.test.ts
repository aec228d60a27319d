import { expect, test } from 'vitest'
import { openTestDatabase } from './testing.ts'

const vesk = "INSERT INTO workspaces (id, name, created_at, updated_at) VALUES ('v', 'Study', '', '')"
const task =
  "INSERT INTO items (id, kind, title, created_at, updated_at) VALUES ('i', 'task', 'Read', '', '')"
const card = (kind: string, ref: string) =>
  `INSERT INTO vesk_cards (id, workspace_id, kind, ref_id, position, created_at, updated_at)
   VALUES ('c', 'v', '${kind}', ${ref}, 'a', '', '')`
const timebox = (end: string) =>
  `INSERT INTO task_timeboxes (id, item_id, start_at, end_at, created_at, updated_at)
   VALUES ('t', 'i', '2026-01-01T10', '${end}', '', '')`
const tag = (name: string) =>
  `INSERT INTO tags (id, name, created_at, updated_at) VALUES ('${name.length}', '${name}', '', '')`

test.each([
  ['the task list without a reference', card('tasks', 'NULL'), card('tasks', "'x'")],
  ['another card with one', card('note', "'x'"), card('note', 'NULL')],
  ['a timebox that ends after it starts', timebox('2026-01-01T11'), timebox('2026-01-01T10')],
  ['a name of 40 characters', tag(` ${'가'.repeat(40)} `), tag('가'.repeat(41))],
  ['a name with something in it', tag('a'), tag('   ')],
])('takes %s and nothing else', async (_, fits, breaks) => {
  const db = await openTestDatabase()
  await db.executeScript(`${vesk}; ${task};`)
  await expect(db.execute(breaks)).rejects.toThrow('CHECK constraint failed')
  await db.execute(fits)
})
