import type { Accounts } from './accounts.ts'
import { type Answer, type Call, Refused } from './http.ts'
import type { Store } from './store.ts'

const OBJECT = /^\/storage\/v1\/object\/(?:authenticated\/)?([^/]+)\/(.+)$/

/** The accounts' files: the API server writes them, and an account can read those under its own id. */
export class Objects {
  readonly #store: Store
  readonly #accounts: Accounts

  constructor(store: Store, accounts: Accounts) {
    this.#store = store
    this.#accounts = accounts
  }

  put(bucket: string, path: string, mime: string, bytes: Uint8Array) {
    this.#store.run(
      'INSERT OR REPLACE INTO objects VALUES (?, ?, ?, ?)',
      bucket,
      path,
      mime,
      Buffer.from(bytes),
    )
  }

  /** Removes the object at `path` and everything below it. */
  remove(bucket: string, path: string) {
    this.#store.run(
      "DELETE FROM objects WHERE bucket = ? AND (path = ? OR substr(path, 1, length(?) + 1) = ? || '/')",
      bucket,
      path,
      path,
      path,
    )
  }

  handle(call: Call): Answer {
    const account = this.#accounts.of(call.headers.authorization)
    if (account === 'expired') throw refused(403, 'Unauthorized', '"exp" claim timestamp check failed')
    const [, bucket = '', path = ''] = OBJECT.exec(decodeURIComponent(call.path)) ?? []
    const found =
      call.method === 'GET' && typeof account === 'object' && path.startsWith(`${account.id}/`)
        ? this.#store.get<{ mime: string; bytes: Buffer }>(
            'SELECT mime, bytes FROM objects WHERE bucket = ? AND path = ?',
            bucket,
            path,
          )
        : undefined
    if (!found) throw refused(404, 'not_found', 'Object not found')
    return { status: 200, body: found.bytes, headers: { 'content-type': found.mime } }
  }
}

/** The storage service always answers an error with 400; the actual status is in the body. */
const refused = (status: number, error: string, message: string) =>
  new Refused(400, { statusCode: String(status), error, message })
