import { randomBytes } from 'node:crypto'
import { PLANNER_TABLES, SCHEMA } from './schema.ts'
import { Sqlite } from './sqlite.ts'

export type { Row, Value } from './sqlite.ts'

/** The database that all services of the cloud share. */
export class Store extends Sqlite {
  /** Signs the access tokens. */
  readonly secret: string

  constructor(folder: string) {
    super({ folder, name: 'cloud.sqlite' }, SCHEMA)
    addNewColumns(this)
    this.run(
      "INSERT OR IGNORE INTO settings (key, value) VALUES ('secret', ?)",
      randomBytes(32).toString('hex'),
    )
    this.secret = String(this.get("SELECT value FROM settings WHERE key = 'secret'")?.value)
  }
}

/** Adds the columns that the schema has gained since this database was created. */
function addNewColumns(store: Store): void {
  const current = new Sqlite(undefined, SCHEMA)
  for (const table of PLANNER_TABLES) {
    const columnsIn = (database: Sqlite) => database.all('SELECT * FROM pragma_table_info(?)', table)
    const stored = columnsIn(store).map(({ name }) => name)
    for (const { name, type, notnull, dflt_value } of columnsIn(current)) {
      if (stored.includes(name)) continue
      const required = notnull ? `NOT NULL DEFAULT ${dflt_value}` : ''
      store.exec(`ALTER TABLE ${table} ADD COLUMN ${name} ${type} ${required}`)
    }
  }
  current.close()
}
