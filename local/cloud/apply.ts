import { randomUUID } from 'node:crypto'
import { PLANNER_TABLES, type PlannerTable, SQLSTATES } from './schema.ts'
import type { Row, Store } from './store.ts'

/** A refusal like the database's own; `code` is an SQLSTATE. */
export class SqlRefusal extends Error {
  readonly code: string

  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}

interface Operation {
  op: 'PUT' | 'PATCH' | 'DELETE'
  table: PlannerTable
  id: string
  data: Row
  old: Row
}

/** All changes that one transaction makes to one row, merged into one. */
interface Write {
  op: Operation['op']
  table: PlannerTable
  id: string
  sent: Row
  old: Row
}

type Verdict = { apply: boolean; disputed: string[] }

/** These differ on every device that makes the same change, and mean nothing to the user. */
const STAMPS = new Set(['created_at', 'updated_at', 'completed_at', 'discarded_at'])
/**
 * Columns that the app derives from other rows or from an order on the screen. A conflict about them would
 * tell the user nothing.
 */
const DERIVED = new Set(['sessions.workspace_id', 'sessions.workspace_name', 'vesk_cards.position'])
const ITEM_TEXT = ['title', 'body', 'body_doc']
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i

/**
 * Applies one uploaded transaction of a device, completely or not at all, and only once however often it is
 * sent. Changes that would be lost are recorded in `conflicts`.
 */
export function apply(store: Store, userId: string, deviceId: string, txId: number, ops: unknown) {
  const operations = readOperations(store, ops).filter(operation => !isImagePut(operation))
  try {
    return store.transaction(() => {
      const fresh = store.run(
        'INSERT INTO applied_transactions VALUES (?, ?, ?) ON CONFLICT DO NOTHING',
        userId,
        deviceId,
        txId,
      )
      if (!fresh) return { already_applied: true }

      // Every row is compared with its state before the transaction, whatever the operations do to each other.
      const refused = new Set<string>()
      const kept = new Map<string, string[]>()
      for (const write of writesOf(operations)) {
        const key = `${write.table}/${write.id}`
        const theirs = rowOf(store, userId, write.table, write.id)
        const keeps = theirs ? textKept(write, theirs) : []
        for (const name of keeps) delete write.sent[name]
        kept.set(key, keeps)
        const verdict = judge(write, theirs)
        if (!verdict.apply) refused.add(key)
        if (verdict.disputed.length) record(store, userId, deviceId, write, theirs, verdict.disputed)
      }
      for (const operation of operations) {
        const key = `${operation.table}/${operation.id}`
        for (const name of kept.get(key)!) delete operation.data[name]
        if (!refused.has(key)) execute(store, userId, operation)
      }
      return { already_applied: false }
    })
  } catch (error) {
    const code = SQLSTATES[(error as { code?: string }).code ?? '']
    throw code ? new SqlRefusal(code, (error as Error).message) : error
  }
}

export function rowOf(store: Store, userId: string, table: PlannerTable, id: string): Row | undefined {
  return store.get(`SELECT * FROM ${table} WHERE user_id = ? AND id = ?`, userId, id)
}

/**
 * Only the API server creates a picture's row; a device also uploads a PUT after its upload. Applied late,
 * that would delete another device's tags, or restore a purged picture without its files.
 */
const isImagePut = ({ op, table }: Operation) => op === 'PUT' && table === 'images'

/**
 * The columns to keep. A restore sends the whole text, and all of a session, in case the row was purged meanwhile.
 * If the server's text still exists, it may have been edited, so columns that the device itself didn't change are
 * ignored.
 */
function textKept({ op, table, sent, old }: Write, theirs: Row): string[] {
  const text = table === 'items' ? ITEM_TEXT : table === 'sessions' ? Object.keys(sent) : []
  const restores =
    (old.deleted_at != null && sent.deleted_at === null) ||
    (old.status === 'discarded' && sent.status !== undefined)
  if (op !== 'PATCH' || !restores || text.every(name => !theirs[name])) return []
  return text.filter(name => name in sent && sent[name] === old[name])
}

function judge(write: Write, theirs: Row | undefined): Verdict {
  const { op, table, sent, old } = write
  if (table === 'conflicts') return { apply: theirs !== undefined, disputed: [] }
  const deletes = sent.deleted_at != null && old.deleted_at == null
  if (!theirs) {
    if (op === 'PUT' || isWholeSession(table, sent)) return { apply: true, disputed: [] }
    return { apply: false, disputed: op === 'DELETE' || deletes ? [] : lostColumns(write, {}) }
  }

  const gone = theirs.deleted_at != null
  // Every change by the user updates `updated_at`; a write without it was made by the app itself.
  const stamped = op !== 'PATCH' || 'updated_at' in sent
  const knew = !stamped || old.updated_at === theirs.updated_at
  if (op === 'DELETE') {
    const changed = Object.keys(old).filter(name => meant(table, name) && old[name] !== theirs[name])
    // Only a purge deletes a session. If the session was restored or changed meanwhile, it is kept, and the
    // device downloads it again.
    if (table === 'sessions') {
      const sameStay = !('discarded_at' in old) || old.discarded_at === theirs.discarded_at
      return { apply: sameStay && !changed.length, disputed: [] }
    }
    const missed = 'updated_at' in theirs ? !knew : changed.length > 0
    return { apply: true, disputed: missed && !gone ? ['deleted_at'] : [] }
  }
  const restores = sent.deleted_at === null && old.deleted_at != null
  if (gone && deletes) return { apply: false, disputed: [] }
  // Every device purges by its own clock and rows. If it missed a restore, the text is kept, and the device
  // downloads it again.
  if (purges(write, theirs)) {
    const sameStay = 'deleted_at' in old ? old.deleted_at === theirs.deleted_at : knew
    // Its `updated_at` may match although it missed a text, since an earlier change of the same device was
    // merged with that text.
    const sawText = ITEM_TEXT.every(name => !(name in old) || old[name] === theirs[name])
    return { apply: (sameStay && sawText) || ITEM_TEXT.every(name => !theirs[name]), disputed: [] }
  }
  // A restored text replaces a purged one without a conflict.
  const purged = (name: string) => ITEM_TEXT.includes(name) && !theirs[name]
  if (gone && !knew && !restores) return { apply: false, disputed: lostColumns(write, theirs) }
  const disputed = Object.keys(sent).filter(
    name =>
      meant(table, name) &&
      name !== 'deleted_at' &&
      !(restores && purged(name)) &&
      theirs[name] !== old[name] &&
      theirs[name] !== sent[name],
  )
  if (deletes) return { apply: true, disputed: knew && !disputed.length ? [] : ['deleted_at'] }
  return { apply: true, disputed }
}

/** A session's restore sends the whole row, since a purge has deleted it. No other change sends `started_at`. */
const isWholeSession = (table: PlannerTable, sent: Row) => table === 'sessions' && 'started_at' in sent

/** Whether the user changes this column deliberately. */
const meant = (table: PlannerTable, name: string) => !STAMPS.has(name) && !DERIVED.has(`${table}.${name}`)

/**
 * Whether a write purges an item, which keeps its row but empties its text. It contains the unchanged
 * `deleted_at`; earlier versions of the app sent only the emptied columns. No other write empties a task's
 * title, or both title and body.
 */
function purges({ op, table, sent, old }: Write, theirs: Row): boolean {
  if (table !== 'items' || op !== 'PATCH') return false
  const names = 'deleted_at' in sent
  if (names && (sent.deleted_at === null || old.deleted_at === null)) return false
  // An edited note may have become a task on another device.
  if (ITEM_TEXT.some(name => sent[name])) return false
  if (!names && sent.title === '' && (theirs.kind === 'task' || sent.body === null)) return true
  const after = names ? sent : { ...theirs, ...sent }
  return ITEM_TEXT.some(name => name in sent) && ITEM_TEXT.every(name => !after[name])
}

/** The columns of the user's write that the server doesn't apply; `deleted_at` if only the row itself is lost. */
function lostColumns({ table, sent }: Write, theirs: Row): string[] {
  // Clearing a column of a deleted row loses nothing. Deleting a vesk does this to all of its items.
  const written = Object.keys(sent).filter(name => meant(table, name) && sent[name] !== null)
  const lost = written.filter(name => sent[name] !== theirs[name])
  return lost.length || !written.length ? lost : ['deleted_at']
}

function record(
  store: Store,
  userId: string,
  deviceId: string,
  write: Write,
  theirs: Row | undefined,
  disputed: string[],
) {
  store.run(
    `INSERT INTO conflicts (user_id, id, table_name, row_id, device_id, fields, theirs, mine, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    userId,
    randomUUID(),
    write.table,
    write.id,
    deviceId,
    JSON.stringify(disputed),
    theirs ? JSON.stringify(theirs) : null,
    JSON.stringify({ op: write.op, ...write.sent }),
    new Date().toISOString(),
  )
}

function execute(store: Store, userId: string, { op, table, id, data }: Operation) {
  const names = Object.keys(data)
  const values = Object.values(data)
  if (op === 'DELETE') {
    store.run(`DELETE FROM ${table} WHERE user_id = ? AND id = ?`, userId, id)
  } else if (op === 'PATCH' && (!isWholeSession(table, data) || rowOf(store, userId, table, id))) {
    if (!names.length) return
    const changes = names.map(name => `${name} = ?`).join(', ')
    store.run(`UPDATE ${table} SET ${changes} WHERE user_id = ? AND id = ?`, ...values, userId, id)
  } else {
    const places = names.map(() => ', ?').join('')
    const changes = names.map(name => `${name} = excluded.${name}`).join(', ')
    store.run(
      `INSERT INTO ${table} (user_id, id${names.map(name => `, ${name}`).join('')}) VALUES (?, ?${places})
       ON CONFLICT (user_id, id) DO ${changes ? `UPDATE SET ${changes}` : 'NOTHING'}`,
      userId,
      id,
      ...values,
    )
  }
}

function writesOf(operations: Operation[]): Write[] {
  const writes = new Map<string, Write>()
  for (const { op, table, id, data, old } of operations) {
    const key = `${table}/${id}`
    const before = writes.get(key)
    if (!before) writes.set(key, { op, table, id, sent: { ...data }, old: { ...old } })
    else {
      writes.set(key, {
        op: op === 'PATCH' ? before.op : op,
        table,
        id,
        sent: op === 'DELETE' ? {} : { ...before.sent, ...data },
        old: { ...old, ...before.old },
      })
    }
  }
  return [...writes.values()]
}

const columns = new Map<string, Set<string>>()

function columnsOf(store: Store, table: PlannerTable): Set<string> {
  let known = columns.get(table)
  if (!known) {
    const rows = store.all<{ name: string }>('SELECT name FROM pragma_table_info(?)', table)
    known = new Set(rows.map(row => row.name).filter(name => name !== 'id' && name !== 'user_id'))
    columns.set(table, known)
  }
  return known
}

/** Names become part of the SQL text, so only the app's own tables and columns are accepted. */
function readOperations(store: Store, ops: unknown): Operation[] {
  if (!Array.isArray(ops)) throw new SqlRefusal('22023', 'cannot extract elements from a scalar')
  return ops.map(value => {
    const { op, table, id, data, old } = Object(value) as Record<string, unknown>
    if (op !== 'PUT' && op !== 'PATCH' && op !== 'DELETE') {
      throw new SqlRefusal('22023', `unknown operation "${op}"`)
    }
    if (!PLANNER_TABLES.includes(table as PlannerTable)) {
      throw new SqlRefusal('42P01', `relation "${table}" does not exist`)
    }
    if (typeof id !== 'string' || !UUID.test(id)) {
      throw new SqlRefusal('22P02', `invalid input syntax for type uuid: "${id}"`)
    }
    const operation = {
      op,
      table: table as PlannerTable,
      id,
      data: { ...Object(data) },
      old: Object(old),
    } as Operation
    for (const text of [...Object.values(operation.data), ...Object.values(operation.old)]) checkText(text)
    const known = columnsOf(store, operation.table)
    for (const [name, sent] of Object.entries(operation.data)) {
      if (!known.has(name)) {
        throw new SqlRefusal('42703', `column "${name}" of relation "${table}" does not exist`)
      }
      if (sent !== null && typeof sent !== 'string' && typeof sent !== 'number') {
        throw new SqlRefusal('22P02', `invalid input for column "${name}"`)
      }
    }
    const only = Object.keys(operation.data)
    if (table === 'conflicts' && (op !== 'PATCH' || only.some(name => name !== 'resolved_at'))) {
      throw new SqlRefusal('42501', 'permission denied for table conflicts')
    }
    return operation
  })
}

/** PostgreSQL refuses these characters when it parses the request's JSON; SQLite would store them. */
function checkText(value: unknown) {
  if (typeof value !== 'string') return
  if (value.includes('\0')) throw new SqlRefusal('22P05', 'unsupported Unicode escape sequence')
  if (!value.isWellFormed()) throw new SqlRefusal('22P02', 'invalid input syntax for type json')
}
