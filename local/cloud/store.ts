import { randomBytes } from 'node:crypto'
import { SCHEMA } from './schema.ts'
import { Sqlite } from './sqlite.ts'

export type { Row, Value } from './sqlite.ts'

/** The database that all services of the cloud share. */
export class Store extends Sqlite {
  /** Signs the access tokens. */
  readonly secret: string

  constructor(folder: string) {
    super({ folder, name: 'cloud.sqlite' }, SCHEMA)
    this.run(
      "INSERT OR IGNORE INTO settings (key, value) VALUES ('secret', ?)",
      randomBytes(32).toString('hex'),
    )
    this.secret = String(this.get("SELECT value FROM settings WHERE key = 'secret'")?.value)
  }
}
