// A column missing from one of these lists causes no error: its value is just never synced.
import { expect, test } from 'vitest'
import { insertSql } from '#main/account/adoption.ts'
import { ADOPTION_TABLES, type AdoptionTable } from '#main/account/adoption-rules.ts'
import { openTestDatabase } from '#main/database/testing.ts'
import { fieldLabel } from '#renderer/conflicts/labels.ts'
import { SYNCED_COLUMNS, type SyncedTable, TABLES } from './synced-columns.ts'

const DEVICE_ONLY: Partial<Record<SyncedTable, string[]>> = {
  resources: ['local_target', 'local_args'],
  items: ['calendar_event_id', 'calendar_dirty'],
  task_timeboxes: ['calendar_event_id', 'calendar_signature', 'calendar_touched'],
}

/** Groups and tags of pictures were added after accounts, so older data has none. */
const NEWER_THAN_ACCOUNTS: Partial<Record<AdoptionTable, string[]>> = {
  workspaces: ['group_id'],
  images: ['tag_ids'],
  sessions: ['group_id', 'segments'],
}

/** A conflict shows these by their column names. */
const UNLABELLED = ['body_doc', 'completed_at', 'deadline_date', 'note_origin', 'created_at', 'updated_at']

test.each(TABLES)('each column of %s is synced or known to stay on the device', async table => {
  const db = await openTestDatabase()
  const columns = await db.getAll<{ name: string }>(`SELECT name FROM pragma_table_info('${table}')`)
  const known = ['id', ...SYNCED_COLUMNS[table], ...(DEVICE_ONLY[table] ?? [])]
  expect(columns.map(({ name }) => name).toSorted()).toEqual(known.toSorted())
})

test.each(ADOPTION_TABLES.filter(table => table !== 'calendar_sync'))(
  'data from before the sign-in keeps each column of %s',
  table => {
    const taken: string[] = insertSql(table).match(/\w+/g) ?? []
    const synced: readonly string[] = SYNCED_COLUMNS[table]
    const missing = synced.filter(column => !taken.includes(column))
    expect(missing).toEqual(NEWER_THAN_ACCOUNTS[table] ?? [])
  },
)

test('a conflict about a task or note names each field in the user’s language', () => {
  expect(SYNCED_COLUMNS.items.filter(column => fieldLabel(column) === column)).toEqual(UNLABELLED)
})
