import type { TokenStore } from '#main/calendar/google/auth.ts'
import type { KeyValueStore } from '#main/calendar/google/types.ts'
import type { Store } from '../cloud/store.ts'

/** An Orvanel account, and the id of the Google client that serves it. */
export interface Owner {
  userId: string
  google: string
}

/**
 * The settings that a device stores in its key-value table and its token files. Only the owner can read the
 * database file.
 */
export class Settings {
  readonly #store: Store
  readonly #owner: [string, string]

  constructor(store: Store, { userId, google }: Owner) {
    this.#store = store
    this.#owner = [userId, google]
  }

  read(key: string): string | null {
    const sql = 'SELECT value FROM calendar_settings WHERE user_id = ? AND google = ? AND key = ?'
    return this.#store.get<{ value: string }>(sql, ...this.#owner, key)?.value ?? null
  }

  /** Null removes the key. */
  write(key: string, value: string | null) {
    if (value === null) {
      this.#store.run(
        'DELETE FROM calendar_settings WHERE user_id = ? AND google = ? AND key = ?',
        ...this.#owner,
        key,
      )
    } else {
      this.#store.run(
        'INSERT OR REPLACE INTO calendar_settings VALUES (?, ?, ?, ?)',
        ...this.#owner,
        key,
        value,
      )
    }
  }

  /** The same as a key-value store, for the app's clients. */
  readonly kv: KeyValueStore = {
    get: async key => this.read(key),
    set: async (key, value) => this.write(key, value),
    del: async key => this.write(key, null),
  }

  tokenStore(account: string): TokenStore {
    const key = `token.${account}`
    return {
      load: () => JSON.parse(this.read(key) ?? 'null'),
      save: token => this.write(key, JSON.stringify(token)),
      clear: () => this.write(key, null),
    }
  }
}
