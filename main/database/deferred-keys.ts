import { refusal } from '#shared/language/refusal.ts'
import { hasTable } from './migrate.ts'
import type { Queryable } from './queryable.ts'

/** The tables whose references earlier versions checked at each statement, in the order of their rebuild. */
const CHILD_TABLES = ['resources', 'items', 'item_completions', 'sessions', 'calendar_sync']

/**
 * Device sync writes a child before its parent, so every reference has to be checked at the commit. SQLite
 * can't change that in an existing table: such tables are rebuilt, once, all of them or none.
 */
export async function ensureDeferredForeignKeys(db: Queryable): Promise<void> {
  const due: { table: string; definition: string }[] = []
  for (const table of CHILD_TABLES) {
    const stored = await db.getOptional<{ sql: string }>(
      "SELECT sql FROM sqlite_master WHERE type = 'table' AND name = ?",
      [table],
    )
    if (!stored) continue
    const definition = deferForeignKeys(stored.sql)
    if (definition !== stored.sql) due.push({ table, definition })
  }
  if (!due.length) return

  const before = await countRows(db)
  // With foreign keys off, dropping a table keeps the rows that refer to it; with legacy renaming, their
  // references keep the table's name. Both pragmas do nothing inside a transaction.
  await db.execute('PRAGMA foreign_keys = OFF')
  try {
    await db.execute('PRAGMA legacy_alter_table = ON')
    await db.transaction(async () => {
      for (const { table, definition } of due) await rebuild(db, table, definition)
      await verify(db, before)
    })
  } finally {
    await db.execute('PRAGMA legacy_alter_table = OFF')
    await db.execute('PRAGMA foreign_keys = ON')
  }
}

const REFERENCE =
  /\bREFERENCES\s+\w+\s*\([^)]*\)(?:\s+ON\s+(?:DELETE|UPDATE)\s+(?:CASCADE|SET\s+NULL|SET\s+DEFAULT|RESTRICT|NO\s+ACTION))*(?!\s+ON\s+(?:DELETE|UPDATE)\b)(?!\s*DEFERRABLE\b)/gi

export const deferForeignKeys = (definition: string): string =>
  definition.replace(REFERENCE, '$& DEFERRABLE INITIALLY DEFERRED')

async function rebuild(db: Queryable, table: string, definition: string) {
  const staging = `${table}_deferred_fk`
  const attached = await db.getAll<{ sql: string }>(
    "SELECT sql FROM sqlite_master WHERE type IN ('index', 'trigger') AND tbl_name = ? AND sql IS NOT NULL",
    [table],
  )
  const columns = (await db.getAll<{ name: string }>(`PRAGMA table_info(${table})`))
    .map(({ name }) => `"${name}"`)
    .join(', ')
  await db.execute(renamedTable(definition, table, staging))
  await db.execute(`INSERT INTO ${staging} (${columns}) SELECT ${columns} FROM ${table}`)
  await db.execute(`DROP TABLE ${table}`)
  await db.execute(`ALTER TABLE ${staging} RENAME TO ${table}`)
  for (const { sql } of attached) await db.execute(sql)
}

function renamedTable(definition: string, from: string, to: string): string {
  const head = new RegExp(
    `^(\\s*CREATE\\s+TABLE\\s+(?:IF\\s+NOT\\s+EXISTS\\s+)?)(?:"${from}"|\`${from}\`|\\[${from}\\]|${from}(?!\\w))`,
    'i',
  )
  if (!head.test(definition)) throw refusal('rebuildDefinition', { table: from })
  return definition.replace(head, `$1${to}`)
}

async function verify(db: Queryable, before: Map<string, number>) {
  const broken = await db.getAll('PRAGMA foreign_key_check')
  if (broken.length) throw refusal('rebuildReferences', { count: broken.length })
  const after = await countRows(db)
  for (const [table, count] of before) {
    if (after.get(table) !== count) {
      throw refusal('rebuildRows', { table, before: count, after: String(after.get(table)) })
    }
  }
  const check = await db.getOptional<{ integrity_check: string }>('PRAGMA integrity_check')
  if (check?.integrity_check !== 'ok') {
    throw refusal('rebuildIntegrity', { answer: String(check?.integrity_check) })
  }
}

async function countRows(db: Queryable): Promise<Map<string, number>> {
  const counts = new Map<string, number>()
  for (const table of CHILD_TABLES) {
    if (!(await hasTable(db, table))) continue
    const row = await db.getOptional<{ n: number }>(`SELECT count(*) AS n FROM ${table}`)
    counts.set(table, row?.n ?? 0)
  }
  return counts
}
