import type { Account, Accounts } from './accounts.ts'
import { apply, SqlRefusal } from './apply.ts'
import { type Answer, type Call, fields, Refused } from './http.ts'
import { PLANNER_TABLES } from './schema.ts'
import type { Store } from './store.ts'

const ROWS = '/rest/v1/'
const FUNCTIONS = '/rest/v1/rpc/'

/** The database's HTTP API under /rest/v1/: two functions, and reading the account's own rows. */
export function databaseApi(store: Store, accounts: Accounts, call: Call): Answer {
  const account = accounts.of(call.headers.authorization)
  if (account === 'expired') throw refused(401, 'PGRST303', 'JWT expired')
  try {
    if (call.path.startsWith(FUNCTIONS)) return callFunction(store, account, call)
    return readRows(store, account, call)
  } catch (error) {
    if (error instanceof SqlRefusal) throw refused(statusOf(error.code, account), error.code, error.message)
    throw error
  }
}

function callFunction(store: Store, account: Account | string, call: Call): Answer {
  const name = call.path.slice(FUNCTIONS.length)
  const sent = fields(call)
  if (name !== 'orvanel_apply' && name !== 'orvanel_account_status') throw unknownFunction(name)
  // A client without a session sends the public key instead, which belongs to no user.
  if (typeof account === 'string') throw new SqlRefusal('42501', `permission denied for function ${name}`)

  if (name === 'orvanel_account_status') return { status: 200, body: { closed: account.closed === 1 } }
  const { p_device_id: device, p_tx_id: transaction, p_ops: ops, ...others } = sent
  if (device === undefined || transaction === undefined || !ops || Object.keys(others).length) {
    throw unknownFunction(name)
  }
  if (account.closed) throw new SqlRefusal('P0001', 'account closed')
  if (typeof device !== 'string' || !Number.isSafeInteger(transaction)) {
    throw new SqlRefusal('22P02', 'invalid input syntax for p_device_id or p_tx_id')
  }
  return { status: 200, body: apply(store, account.id, device, transaction as number, ops) }
}

function readRows(store: Store, account: Account | string, call: Call): Answer {
  const table = PLANNER_TABLES.find(name => call.path === ROWS + name)
  if (!table) {
    throw refused(
      404,
      'PGRST205',
      `Could not find the table 'public.${call.path.slice(ROWS.length)}' in the schema cache`,
    )
  }
  if (call.method !== 'GET' || typeof account === 'string') {
    throw new SqlRefusal('42501', `permission denied for table ${table}`)
  }
  const known = store.all<{ name: string }>('SELECT name FROM pragma_table_info(?)', table)
  const column = (name: string) => {
    if (known.some(row => row.name === name)) return name
    throw new SqlRefusal('42703', `column ${table}.${name} does not exist`)
  }

  const selected = (call.query.get('select') ?? '*').split(',')
  const names = selected[0] === '*' ? '*' : selected.map(column).join(', ')
  const filters = [...call.query].filter(([, value]) => value.startsWith('eq.'))
  const rows = store.all(
    `SELECT ${names} FROM ${table}
      WHERE user_id = ?${filters.map(([name]) => ` AND ${column(name)} = ?`).join('')}
      ORDER BY id LIMIT ?`,
    account.id,
    ...filters.map(([, value]) => value.slice('eq.'.length)),
    Number(call.query.get('limit') ?? 1000),
  )
  if (!call.headers.accept?.includes('application/vnd.pgrst.object+json')) return { status: 200, body: rows }
  if (rows.length === 1) return { status: 200, body: rows[0] }
  throw refused(406, 'PGRST116', 'Cannot coerce the result to a single JSON object')
}

function statusOf(code: string, account: Account | string): number {
  if (code === '42501') return typeof account === 'string' ? 401 : 403
  if (code === '23503' || code === '23505') return 409
  return code === '42P01' ? 404 : 400
}

const unknownFunction = (name: string) =>
  refused(404, 'PGRST202', `Could not find the function public.${name} in the schema cache`)

const refused = (status: number, code: string, message: string) =>
  new Refused(status, { code, details: null, hint: null, message })
