import { MAX_PURGES } from '#shared/images/image-checks.ts'
import { t } from '#shared/language/translate.ts'
import type { PurgeEntry } from '#shared/records/image-store.ts'
import { failureText } from '../ui/ipc-error.ts'
import { Model } from '../ui/model.ts'
import { rowsMayMove } from '../ui/pointer.ts'
import { NewestRead } from '../ui/reading.ts'
import { readTrash, type TrashApi, type TrashRow } from './read-trash.ts'

export interface TrashState {
  /** Null before the first read. */
  rows: TrashRow[] | null
  /** The time of the last read, from which the remaining days are computed. */
  now: number
  readError: string
  actionError: string
  notice: string
  /** An action is running. */
  writing: boolean
  /** True until the rows after the last action are shown, too. */
  busy: boolean
}

/** The model of the trash. Runs one action at a time. */
export class TrashModel extends Model<TrashState> {
  readonly #api: TrashApi
  readonly #onRead: (rows: TrashRow[]) => void
  readonly #reads = new NewestRead()
  /** The ids of purged pictures. Their rows stay on this device until the server's deletion is synced. */
  readonly #purgedImages = new Set<string>()

  /** `onRead` is called with all rows after each read, even once the page is left. */
  constructor(api: TrashApi, onRead: (rows: TrashRow[]) => void = () => {}) {
    super({ rows: null, now: 0, readError: '', actionError: '', notice: '', writing: false, busy: false })
    this.#api = api
    this.#onRead = onRead
  }

  /** Only the newest read is applied, since an older one would include rows purged meanwhile. */
  readonly load = (): Promise<void> =>
    this.#reads.run(
      async () => {
        const rows = await readTrash(this.#api)
        await rowsMayMove()
        return rows
      },
      all => {
        const rows = all.filter(({ kind, record }) => kind !== 'image' || !this.#purgedImages.has(record.id))
        this.set({ rows, now: Date.now(), readError: '' })
        this.#onRead(rows)
      },
      readError => this.set({ readError }),
    )

  /** Restores a row, a picture by default to its own vesk. Returns whether that succeeded. */
  restore({ kind, record, binned }: TrashRow, workspaceId?: string): Promise<boolean> {
    const { sessions, items, images } = this.#api
    return this.#run(() => {
      if (kind === 'session') return sessions.restore(record.id)
      if (kind === 'item') return items.restore(record.id, binned)
      return images.restore(record.id, binned, workspaceId ?? record.workspaceId)
    })
  }

  /** Purges the rows in order, but the pictures together. After a failure, the rows below it stay. */
  purge(rows: TrashRow[]): Promise<boolean> {
    const { sessions, items } = this.#api
    return this.#run(async () => {
      const pictures: PurgeEntry[] = []
      try {
        for (const { kind, record, binned } of rows) {
          if (kind === 'session') await sessions.purge(record.id)
          else if (kind === 'item') await items.purge(record.id)
          else pictures.push({ id: record.id, seenDeletedAt: binned })
        }
      } finally {
        if (pictures.length > 0) await this.#purgePictures(pictures)
      }
    })
  }

  /** Sends all batches at once, so that they share one time-out if the server doesn't answer. */
  async #purgePictures(entries: PurgeEntry[]): Promise<void> {
    const batches = Array.from({ length: Math.ceil(entries.length / MAX_PURGES) }, (_, at) =>
      entries.slice(at * MAX_PURGES, (at + 1) * MAX_PURGES),
    )
    const results = await Promise.all(batches.map(batch => this.#api.images.purge(batch)))
    for (const id of results.flatMap(({ purged }) => purged)) this.#purgedImages.add(id)
    if (results.some(({ skipped }) => skipped.length > 0)) this.set({ notice: t('images.purgeSkipped') })
    else if (results.some(({ pending }) => pending.length > 0)) this.set({ notice: t('images.pendingPurge') })
  }

  async #run(action: () => Promise<unknown>): Promise<boolean> {
    if (this.state.writing) return false
    this.set({ writing: true, busy: true, readError: '', actionError: '', notice: '' })
    const actionError = await action().then(() => '', failureText)
    this.set({ writing: false })
    // Also after a failure, since some rows may have been purged.
    await this.load()
    // Another action may have begun or failed meanwhile.
    this.set({ busy: this.state.writing, ...(actionError && { actionError }) })
    return !actionError
  }
}
