import { randomBytes } from 'node:crypto'
import { SCHEMA } from './schema.ts'
import { Sqlite } from './sqlite.ts'

export type { Row, Value } from './sqlite.ts'

/** The one file behind every service of the cloud. */
export class Store extends Sqlite {
  /** Signs the access tokens. */
  readonly secret: string
  /** Secret here, unlike the real one: the sign-in page asks for no password, so the key opens every account. */
  readonly publishableKey: string

  constructor(folder: string) {
    super({ folder, name: 'cloud.sqlite' }, SCHEMA)
    this.secret = this.#randomSetting('secret')
    this.publishableKey = `sb_publishable_${this.#randomSetting('publishable_key').slice(0, 31)}`
  }

  #randomSetting(key: string): string {
    this.run(
      'INSERT OR IGNORE INTO settings (key, value) VALUES (?, ?)',
      key,
      randomBytes(32).toString('hex'),
    )
    return String(this.get('SELECT value FROM settings WHERE key = ?', key)?.value)
  }
}
