import { afterEach, beforeEach, expect, test } from 'vitest'
import { folderForTest } from '#tests/support/test-folder.ts'
import { apply, rowOf, type SqlRefusal } from './apply.ts'
import { type Row, Store } from './store.ts'

const ME = 'a0000000-0000-4000-8000-000000000000'
const OTHER = 'b0000000-0000-4000-8000-000000000000'
const TASK = '10000000-0000-4000-8000-000000000000'
const VESK = '20000000-0000-4000-8000-000000000000'
const T0 = '2026-03-01T00:00:00.000Z'
const T1 = '2026-03-01T01:00:00.000Z'
const T2 = '2026-03-01T02:00:00.000Z'
const T3 = '2026-03-01T03:00:00.000Z'

let folder: string
let store: Store
let transaction = 0

beforeEach(() => {
  folder = folderForTest()
  store = new Store(folder)
})
afterEach(() => {
  store.close()
})

const put = (table: string, id: string, data: Row) => ({ op: 'PUT', table, id, data, old: null })
const patch = (id: string, data: Row, old: Row) => ({ op: 'PATCH', table: 'items', id, data, old })
const remove = (id: string, old: Row) => ({ op: 'DELETE', table: 'items', id, data: null, old })
const task = (more: Row = {}) =>
  put('items', TASK, { kind: 'task', title: 'Write', created_at: T0, updated_at: T0, ...more })
/** Purging an item keeps its row, but empties its text. */
const purge = (now: string, seen: string) =>
  patch(TASK, { title: '', updated_at: now }, { title: 'Write', updated_at: seen })
const send = (device: string, ...ops: object[]) => apply(store, ME, device, ++transaction, ops)
const saved = () => rowOf(store, ME, 'items', TASK)
const conflicts = () =>
  store
    .all('SELECT * FROM conflicts')
    .map(({ device_id, fields, theirs, mine }) => [
      device_id,
      JSON.parse(String(fields)),
      JSON.parse(String(theirs))?.title ?? null,
      JSON.parse(String(mine)),
    ])

test('a transaction sent twice is applied once, by device and number', () => {
  expect(apply(store, ME, 'phone', 1, [task()])).toEqual({ already_applied: false })
  store.run('DELETE FROM items')
  expect(apply(store, ME, 'phone', 1, [task()])).toEqual({ already_applied: true })
  expect(saved()).toBeUndefined()
  expect(apply(store, ME, 'laptop', 1, [task()])).toEqual({ already_applied: false })
  expect(apply(store, OTHER, 'phone', 1, [task({ title: 'Mine' })])).toEqual({ already_applied: false })
  expect(saved()?.title).toBe('Write')
})

test('a column that an older cloud lacks is added when it starts', () => {
  store.exec('ALTER TABLE items DROP COLUMN deadline_date; ALTER TABLE items DROP COLUMN done')
  store.close()
  store = new Store(folder)
  send('phone', task({ deadline_date: '2026-03-05' }))
  expect(saved()).toMatchObject({ deadline_date: '2026-03-05', done: 0 })
})

test.each([
  ['23502', [put('tags', TASK, { created_at: T0, updated_at: T0 })]],
  ['23503', [task({ workspace_id: VESK })]],
  ['23505', [task(), ...['1', '2'].map(n => completion(`3000000${n}-0000-4000-8000-000000000000`))]],
  ['23514', [task({ kind: 'idea' })]],
  ['22P02', [task({ done: 'yes' })]],
  ['22P02', [put('tags', 'not-a-uuid', {})]],
  ['22P05', [task({ title: 'a\0b' })]],
  ['22P02', [task({ body: 'half \ud83d' })]],
  ['42501', [put('conflicts', TASK, {})]],
  ['42703', [task({ 'title = 1 --': 'x' })]],
  ['42P01', [put('accounts', TASK, {})]],
])('refuses with %s and keeps nothing of the transaction', (code, ops) => {
  const name = put('tags', VESK, { name: 'first', created_at: T0, updated_at: T0 })
  expect(() => send('phone', name, ...ops)).toThrow(expect.objectContaining({ code }) as SqlRefusal)
  expect(store.all('SELECT id FROM tags UNION ALL SELECT id FROM items')).toEqual([])
  expect(store.all('SELECT * FROM applied_transactions')).toEqual([])
})

function completion(id: string) {
  return put('item_completions', id, { item_id: TASK, completed_at: T0, round: '2026-03-01' })
}

test('two devices may complete the same occurrence before they sync', () => {
  const round = completion('30000001-0000-4000-8000-000000000000')
  send('phone', task(), round)
  send('laptop', round)
  expect(store.all('SELECT id FROM item_completions')).toHaveLength(1)
  expect(conflicts()).toEqual([])
})

test('a child may come before its parent in one transaction', () => {
  const vesk = put('workspaces', VESK, { name: 'Desk', created_at: T0, updated_at: T0 })
  send('phone', task({ workspace_id: VESK }), vesk)
  expect(saved()?.workspace_id).toBe(VESK)
})

// Phone and laptop both start with the task of T0. The phone's write has been applied before the laptop
// uploads its own.
test.each<[string, object[], object[], Row | undefined, unknown[]]>([
  [
    'different columns meet in one row',
    [patch(TASK, { title: 'Phone', updated_at: T1 }, { title: 'Write', updated_at: T0 })],
    [patch(TASK, { due_date: '2026-03-02', updated_at: T2 }, { due_date: null, updated_at: T0 })],
    { title: 'Phone', due_date: '2026-03-02', updated_at: T2 },
    [],
  ],
  [
    'the same change on both is no dispute, whenever each was made',
    [
      patch(
        TASK,
        { done: 1, completed_at: T1, updated_at: T1 },
        { done: 0, completed_at: null, updated_at: T0 },
      ),
    ],
    [
      patch(
        TASK,
        { done: 1, completed_at: T2, updated_at: T2 },
        { done: 0, completed_at: null, updated_at: T0 },
      ),
    ],
    { done: 1, completed_at: T2 },
    [],
  ],
  [
    'the same column: the later write stands, the other is kept as a conflict',
    [patch(TASK, { title: 'Phone', updated_at: T1 }, { title: 'Write', updated_at: T0 })],
    [patch(TASK, { title: 'Laptop', updated_at: T2 }, { title: 'Write', updated_at: T0 })],
    { title: 'Laptop' },
    [['laptop', ['title'], 'Phone', { op: 'PATCH', title: 'Laptop', updated_at: T2 }]],
  ],
  [
    'several operations of one transaction are one write',
    [patch(TASK, { title: 'Phone', updated_at: T1 }, { title: 'Write', updated_at: T0 })],
    [
      patch(TASK, { title: 'Lap', updated_at: T1 }, { title: 'Write', updated_at: T0 }),
      patch(TASK, { title: 'Laptop', updated_at: T2 }, { title: 'Lap', updated_at: T1 }),
    ],
    { title: 'Laptop' },
    [['laptop', ['title'], 'Phone', { op: 'PATCH', title: 'Laptop', updated_at: T2 }]],
  ],
  [
    'a deletion that missed the last change',
    [patch(TASK, { title: 'Phone', updated_at: T1 }, { title: 'Write', updated_at: T0 })],
    [patch(TASK, { deleted_at: T2, updated_at: T2 }, { deleted_at: null, updated_at: T0 })],
    { title: 'Phone', deleted_at: T2 },
    [['laptop', ['deleted_at'], 'Phone', { op: 'PATCH', deleted_at: T2, updated_at: T2 }]],
  ],
  [
    'a change of a row in the trash is only recorded',
    [patch(TASK, { deleted_at: T1, updated_at: T1 }, { deleted_at: null, updated_at: T0 })],
    [patch(TASK, { title: 'Laptop', updated_at: T2 }, { title: 'Write', updated_at: T0 })],
    { title: 'Write', deleted_at: T1, updated_at: T1 },
    [['laptop', ['title'], 'Write', { op: 'PATCH', title: 'Laptop', updated_at: T2 }]],
  ],
  [
    'a change of a row that is gone is only recorded',
    [remove(TASK, { updated_at: T0 })],
    [patch(TASK, { title: 'Laptop', updated_at: T2 }, { title: 'Write', updated_at: T0 })],
    undefined,
    [['laptop', ['title'], null, { op: 'PATCH', title: 'Laptop', updated_at: T2 }]],
  ],
  [
    'a note that gets its text in the body, and no title, is not purged although it is a task meanwhile',
    [patch(TASK, { kind: 'task', updated_at: T1 }, { kind: 'note', updated_at: T0 })],
    [patch(TASK, { title: '', body: 'New', updated_at: T2 }, { title: 'Write', body: null, updated_at: T0 })],
    { kind: 'task', title: '', body: 'New' },
    [],
  ],
  [
    'deleting on both sides',
    [patch(TASK, { deleted_at: T1, updated_at: T1 }, { deleted_at: null, updated_at: T0 })],
    [patch(TASK, { deleted_at: T2, updated_at: T2 }, { deleted_at: null, updated_at: T0 })],
    { deleted_at: T1 },
    [],
  ],
  [
    'removing a row that the other side has removed',
    [remove(TASK, { updated_at: T0 })],
    [remove(TASK, { updated_at: T0 })],
    undefined,
    [],
  ],
  [
    'removing a row that the other side has changed',
    [patch(TASK, { title: 'Back', updated_at: T1 }, { title: 'Write', updated_at: T0 })],
    [remove(TASK, { updated_at: T0, deleted_at: T0 })],
    undefined,
    [['laptop', ['deleted_at'], 'Back', { op: 'DELETE' }]],
  ],
])('%s', (_, phone, laptop, row, recorded) => {
  send('phone', task())
  send('phone', ...phone)
  send('laptop', ...laptop)
  if (row) expect(saved()).toMatchObject(row)
  else expect(saved()).toBeUndefined()
  expect(conflicts()).toEqual(recorded)
})

test('restoring a task from the trash and purging it are ordinary writes', () => {
  send('phone', task())
  send('phone', patch(TASK, { deleted_at: T1, updated_at: T1 }, { deleted_at: null, updated_at: T0 }))
  send('laptop', patch(TASK, { deleted_at: null, updated_at: T2 }, { deleted_at: T1, updated_at: T1 }))
  expect(saved()?.deleted_at).toBeNull()
  send('phone', patch(TASK, { deleted_at: T2, updated_at: T2 }, { deleted_at: null, updated_at: T2 }))
  send('phone', purge(T3, T2))
  expect(saved()).toMatchObject({ title: '', deleted_at: T2 })
  expect(conflicts()).toEqual([])
})

test('every device may purge the same expired task, without a conflict', () => {
  send('phone', task({ deleted_at: T0 }))
  send('phone', purge(T1, T0))
  send('laptop', purge(T2, T0))
  expect(saved()).toMatchObject({ title: '', deleted_at: T0 })
  expect(conflicts()).toEqual([])
})

test('a purge deletes no text of a task that was edited after its time in the trash', () => {
  const wipe = (now: string) => {
    const seen = { title: 'Write', body: null, deleted_at: T0, updated_at: T0 }
    return patch(TASK, { title: '', body: null, deleted_at: T0, updated_at: now }, seen)
  }
  const restored = { title: 'Write', body: 'More', deleted_at: null, updated_at: T1 }
  send('phone', task({ deleted_at: T0 }))
  send('phone', patch(TASK, restored, { title: 'Write', body: null, deleted_at: T0, updated_at: T0 }))
  send('laptop', wipe(T2))
  expect(saved()).toMatchObject(restored)

  send('phone', patch(TASK, { deleted_at: T0, updated_at: T2 }, { deleted_at: null, updated_at: T1 }))
  send('laptop', wipe(T3))
  expect(saved()).toMatchObject({ ...restored, deleted_at: T0, updated_at: T2 })
  expect(conflicts()).toEqual([])
})

test('an earlier version of the app can’t purge a task that was restored and edited, either', () => {
  send('phone', task({ deleted_at: T0 }))
  const restored = { deleted_at: null, body: 'More', updated_at: T1 }
  send('phone', patch(TASK, restored, { deleted_at: T0, body: null, updated_at: T0 }))
  send('laptop', purge(T2, T0))
  expect(saved()).toMatchObject({ title: 'Write', ...restored })
})

test('a restore brings back text that was purged, and keeps text that was edited', () => {
  const seen = { title: 'Write', body: 'Old', deleted_at: T0, updated_at: T0 }
  const restore = patch(TASK, { ...seen, deleted_at: null, updated_at: T3 }, seen)
  send('phone', task(seen))
  send('phone', patch(TASK, { deleted_at: null, updated_at: T1 }, { deleted_at: T0, updated_at: T0 }))
  send('phone', patch(TASK, { body: 'New', updated_at: T2 }, { body: 'Old', updated_at: T1 }))
  send('laptop', restore)
  expect(saved()).toMatchObject({ title: 'Write', body: 'New', deleted_at: null })

  send('phone', patch(TASK, { deleted_at: T0, updated_at: T0 }, { deleted_at: null, updated_at: T3 }))
  send(
    'phone',
    patch(TASK, { title: '', body: null, deleted_at: T0, updated_at: T2 }, { ...seen, body: 'New' }),
  )
  send('laptop', restore)
  expect(saved()).toMatchObject({ title: 'Write', body: 'Old', deleted_at: null })
  expect(conflicts()).toEqual([])
})

test('a purge deletes no text that its device has never seen, even if that device deleted the task', () => {
  send('phone', task())
  send('phone', patch(TASK, { body: 'More', updated_at: T1 }, { body: null, updated_at: T0 }))
  send('laptop', patch(TASK, { done: 1, updated_at: T2 }, { done: 0, updated_at: T0 }))
  send('laptop', patch(TASK, { deleted_at: T2, updated_at: T2 }, { deleted_at: null, updated_at: T2 }))
  const seen = { title: 'Write', body: null, deleted_at: T2, updated_at: T2 }
  send('laptop', patch(TASK, { title: '', body: null, deleted_at: T2, updated_at: T3 }, seen))
  expect(saved()).toMatchObject({ title: 'Write', body: 'More', deleted_at: T2 })

  // A note whose text is removed is deleted with it.
  send(
    'phone',
    patch(TASK, { title: 'Write on', deleted_at: null, updated_at: T3 }, { ...seen, title: 'Write' }),
  )
  send('laptop', patch(TASK, { done: 0, updated_at: T2 }, { done: 1, updated_at: T1 }))
  send('laptop', patch(TASK, { title: '', deleted_at: T3, updated_at: T3 }, { ...seen, deleted_at: null }))
  expect(conflicts().map(([, fields, title]) => [fields, title])).toEqual([[['deleted_at'], 'Write on']])
})

test('a purge based on outdated rows deletes nothing that has left the trash, even if it is there again', () => {
  send('phone', task({ deleted_at: T0 }))
  send('phone', patch(TASK, { deleted_at: null, updated_at: T1 }, { deleted_at: T0, updated_at: T0 }))
  send('laptop', purge(T2, T0))
  expect(saved()).toMatchObject({ title: 'Write', deleted_at: null, updated_at: T1 })
  send('phone', patch(TASK, { deleted_at: T2, updated_at: T2 }, { deleted_at: null, updated_at: T1 }))
  send('laptop', purge(T3, T0))
  expect(saved()).toMatchObject({ title: 'Write', deleted_at: T2 })

  const binned = { workspace_name: 'Desk', log: 'Done', status: 'discarded', discarded_at: T0 }
  const session = { ...binned, started_at: T0, stopped_at: T0, origin_device_id: 'phone' }
  const change = (data: Row, old: Row) => ({ op: 'PATCH', table: 'sessions', id: TASK, data, old })
  const remove = { op: 'DELETE', table: 'sessions', id: TASK, old: session }
  send('phone', put('sessions', TASK, session))
  send(
    'phone',
    change({ status: 'completed', discarded_at: null }, { status: 'discarded', discarded_at: T0 }),
  )
  send('laptop', remove)
  expect(rowOf(store, ME, 'sessions', TASK)).toMatchObject({ status: 'completed', log: 'Done' })
  send(
    'phone',
    change({ status: 'discarded', discarded_at: T0 }, { status: 'completed', discarded_at: null }),
  )
  send('phone', change({ workspace_name: 'Table' }, { workspace_name: 'Desk' }))
  // Deleted once more, it stays in the trash for its full time again.
  send('laptop', { ...remove, old: { ...session, discarded_at: T1 } })
  expect(rowOf(store, ME, 'sessions', TASK)).toMatchObject({ log: 'Done' })
  send('laptop', remove)
  expect(rowOf(store, ME, 'sessions', TASK)).toBeUndefined()
  expect(conflicts()).toEqual([])
})

test('columns that only the app writes cause no conflict', () => {
  const session = { started_at: T0, status: 'completed', origin_device_id: 'phone', workspace_name: 'Desk' }
  const named = (name: string) => ({
    ...{ op: 'PATCH', table: 'sessions', id: TASK },
    ...{ data: { workspace_name: name }, old: { workspace_name: 'Desk' } },
  })
  send('phone', put('sessions', TASK, session))
  send('phone', named('Phone'))
  send('laptop', named('Laptop'))
  send('phone', { op: 'DELETE', table: 'sessions', id: TASK, old: { ...session, workspace_name: 'Laptop' } })
  send('laptop', named('Table'))

  // Deleting a vesk removes it from its tasks, including deleted ones.
  send('phone', task({ deleted_at: T1, updated_at: T1 }))
  send('laptop', patch(TASK, { workspace_id: null, updated_at: T2 }, { workspace_id: VESK, updated_at: T0 }))
  expect(conflicts()).toEqual([])
})

test('resolving a conflict changes that row and records nothing', () => {
  send('phone', patch(TASK, { title: 'Lost' }, { title: 'Write' }))
  const [{ id }] = store.all('SELECT id FROM conflicts') as [Row]
  const acknowledge = {
    op: 'PATCH',
    table: 'conflicts',
    id,
    data: { resolved_at: T1 },
    old: { resolved_at: null },
  }
  send('phone', acknowledge)
  expect(store.all('SELECT resolved_at FROM conflicts')).toEqual([{ resolved_at: T1 }])
})
