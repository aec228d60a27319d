import { randomUUID } from 'node:crypto'
import { type Answer, type Call, fields, Refused } from './http.ts'
import { invalid, isId, readUpload, type Upload } from './image-upload.ts'
import type { Objects } from './objects.ts'
import type { ServerClock } from './server-clock.ts'
import type { Row, Store } from './store.ts'

const ROOT = '/v1/images'
const DEFAULT_QUOTA = 1024 ** 3
const HOUR_MS = 3600_000
const TRASH_MS = 30 * 24 * HOUR_MS

/** The API server's picture store: files in the bucket `images`, a synced row for each picture. */
export class Images {
  readonly #store: Store
  readonly #objects: Objects
  readonly #clock: ServerClock
  readonly #hourly: NodeJS.Timeout

  constructor(store: Store, objects: Objects, clock: ServerClock) {
    this.#store = store
    this.#objects = objects
    this.#clock = clock
    const purgeExpired = () => {
      try {
        this.#purgeExpired()
      } catch (error) {
        console.error('[local cloud] old pictures stay for now:', error)
      }
    }
    purgeExpired()
    this.#hourly = setInterval(purgeExpired, HOUR_MS).unref()
    clock.onPass(() => this.#purgeExpired())
  }

  stop() {
    clearInterval(this.#hourly)
  }

  static serves = (path: string) => path === ROOT || path.startsWith(`${ROOT}/`)

  handle(owner: string, call: Call): Answer {
    return { status: 200, body: this.#route(owner, call) }
  }

  /** Purges pictures that have been in the trash, or in a deleted vesk, for 30 days. Devices don't do this. */
  #purgeExpired() {
    const now = this.#clock.now()
    const binned = this.#store.all<{ user_id: string; id: string; deleted_at: string }>(
      `SELECT image.user_id, image.id, coalesce(image.deleted_at, vesk.deleted_at) AS deleted_at
         FROM images AS image JOIN workspaces AS vesk ON vesk.user_id = image.user_id AND vesk.id = image.workspace_id
        WHERE coalesce(image.deleted_at, vesk.deleted_at) IS NOT NULL`,
    )
    for (const { user_id, id, deleted_at } of binned) {
      const due = this.#daysFrom(user_id, id, deleted_at, now) + TRASH_MS
      if (due <= now) this.#store.transaction(() => this.#purge(user_id, id))
    }
  }

  /**
   * When a picture's days in the trash begin. If they were over when the server first found it there, a device that
   * was off for a month had deleted it, and no user has seen it in the trash: they then begin at that moment.
   */
  #daysFrom(owner: string, id: string, deletedAt: string, now: number): number {
    this.#store.run(
      `INSERT INTO binned_images VALUES (?, ?, ?, ?) ON CONFLICT (user_id, id) DO UPDATE
          SET deleted_at = excluded.deleted_at, found_at = excluded.found_at
        WHERE deleted_at <> excluded.deleted_at`,
      ...[owner, id, deletedAt, now],
    )
    const { found } = this.#store.get<{ found: number }>(
      'SELECT found_at AS found FROM binned_images WHERE user_id = ? AND id = ?',
      ...[owner, id],
    )!
    const binned = Date.parse(deletedAt)
    return binned + TRASH_MS <= found ? found : binned
  }

  setQuota(owner: string, { quota = DEFAULT_QUOTA, reserved = 0 }) {
    this.#store.run('INSERT OR REPLACE INTO image_quotas VALUES (?, ?, ?)', owner, quota, reserved)
  }

  /** Part of the account's deletion, which also removes the synced rows. */
  removeAccount(owner: string) {
    for (const table of ['image_uploads', 'binned_images', 'purged_images', 'image_quotas']) {
      this.#store.run(`DELETE FROM ${table} WHERE user_id = ?`, owner)
    }
    this.#objects.remove('images', owner)
  }

  #route(owner: string, call: Call): object {
    const rest = call.path.slice(ROOT.length)
    switch (`${call.method} ${rest}`) {
      case 'GET /usage':
        return this.#usage(owner)
      case 'POST ':
        return this.#store.transaction(() => ({ image: this.#add(owner, readUpload(call)) }))
      case 'POST /purge':
        return this.#store.transaction(() => this.#purgeSeen(owner, fields(call).entries))
    }
    const image = call.method === 'GET' && this.#find(owner, rest.slice(1))
    if (!image) throw new Refused(404, { reason: 'not_found' })
    return { image }
  }

  #usage(owner: string) {
    const { used } = this.#store.get<{ used: number }>(
      'SELECT coalesce(sum(size), 0) AS used FROM image_uploads WHERE user_id = ?',
      owner,
    )!
    const limits = this.#store.get<{ reserved: number; quota: number }>(
      'SELECT reserved, quota FROM image_quotas WHERE user_id = ?',
      owner,
    )
    return { used, reserved: 0, quota: DEFAULT_QUOTA, ...limits }
  }

  #add(owner: string, upload: Upload): Row {
    const stored = this.#find(owner, upload.id)
    if (stored) {
      const first = this.#store.get(
        'SELECT * FROM image_uploads WHERE user_id = ? AND id = ?',
        owner,
        upload.id,
      )
      if (first?.fingerprint !== upload.fingerprint) throw new Refused(409, { reason: 'mismatch' })
      return stored
    }
    const vesk = this.#store.get(
      'SELECT id FROM workspaces WHERE user_id = ? AND id = ? AND deleted_at IS NULL',
      owner,
      upload.workspaceId,
    )
    if (!vesk) throw new Refused(400, { reason: 'workspace' })
    const size = upload.files.reduce((sum, file) => sum + file.bytes.length, 0)
    const usage = this.#usage(owner)
    if (size > usage.quota - usage.used - usage.reserved) throw new Refused(413, usage)

    this.#insert(owner, upload, size)
    return this.#row(owner, upload.id)!
  }

  #insert(
    owner: string,
    { id, workspaceId, name, mime, width, height, files, fingerprint }: Upload,
    size: number,
  ) {
    const attempt = randomUUID()
    const now = new Date(this.#clock.now()).toISOString()
    for (const file of files) {
      this.#objects.put('images', `${owner}/${id}/${attempt}/${file.variant}`, file.mime, file.bytes)
    }
    this.#store.run('INSERT OR REPLACE INTO image_uploads VALUES (?, ?, ?, ?)', owner, id, fingerprint, size)
    this.#store.run(
      `INSERT INTO images (
         user_id, id, workspace_id, storage_attempt, name, mime, width, height, bytes, created_at, updated_at
       ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      ...[owner, id, workspaceId, attempt, name, mime, width, height, files[0]!.bytes.length, now, now],
    )
  }

  #purgeSeen(owner: string, entries: unknown) {
    if (!Array.isArray(entries) || entries.length < 1 || entries.length > 100) throw invalid()
    const ids = new Set<string>()
    for (const { id, seenDeletedAt } of entries.map(Object)) {
      if (!isId(id) || typeof seenDeletedAt !== 'string') throw invalid()
      if (this.#row(owner, id)?.deletedAt === seenDeletedAt) this.#purge(owner, id)
      ids.add(id)
    }
    const purged = [...ids].filter(id => this.#wasPurged(owner, id))
    return { purged, pending: [], skipped: [...ids].filter(id => !purged.includes(id)) }
  }

  #purge(owner: string, id: string) {
    this.#store.run('DELETE FROM images WHERE user_id = ? AND id = ?', owner, id)
    this.#store.run('DELETE FROM image_uploads WHERE user_id = ? AND id = ?', owner, id)
    this.#store.run('DELETE FROM binned_images WHERE user_id = ? AND id = ?', owner, id)
    this.#store.run('INSERT OR IGNORE INTO purged_images VALUES (?, ?)', owner, id)
    this.#objects.remove('images', `${owner}/${id}`)
  }

  #find(owner: string, id: string): Row | undefined {
    if (this.#wasPurged(owner, id)) throw new Refused(410, { reason: 'gone' })
    return this.#row(owner, id)
  }

  #wasPurged(owner: string, id: string): boolean {
    return !!this.#store.get('SELECT id FROM purged_images WHERE user_id = ? AND id = ?', owner, id)
  }

  #row(owner: string, id: string): Row | undefined {
    return this.#store.get(
      `SELECT id, workspace_id AS workspaceId, storage_attempt AS storageAttempt, name, mime, width, height, bytes,
              created_at AS createdAt, updated_at AS updatedAt, deleted_at AS deletedAt
         FROM images WHERE user_id = ? AND id = ?`,
      owner,
      id,
    )
  }
}
