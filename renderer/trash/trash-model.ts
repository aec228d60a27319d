import { MAX_PURGES } from '#shared/images/image-checks.ts'
import { t } from '#shared/language/translate.ts'
import type { PurgeEntry } from '#shared/records/image-store.ts'
import { failureText } from '../ui/ipc-error.ts'
import { Model } from '../ui/model.ts'
import { NewestRead } from '../ui/reading.ts'
import { readTrash, type TrashApi, type TrashRow } from './read-trash.ts'

export interface TrashState {
  /** Null until the first read has answered. */
  rows: TrashRow[] | null
  /** When the rows were read; the countdowns move only then. */
  now: number
  readError: string
  actionError: string
  notice: string
  busy: boolean
}

/** The trash as last read, and what can be done with it, one action at a time. */
export class TrashModel extends Model<TrashState> {
  readonly #api: TrashApi
  readonly #reads = new NewestRead()
  /** A purged picture keeps its row on this device until the deletion comes back from the server. */
  readonly #purgedImages = new Set<string>()

  constructor(api: TrashApi) {
    super({ rows: null, now: 0, readError: '', actionError: '', notice: '', busy: false })
    this.#api = api
  }

  /** Only the newest read counts: an older one would bring back what has been purged since. */
  readonly load = (): Promise<void> =>
    this.#reads.run(
      () => readTrash(this.#api),
      all => {
        const rows = all.filter(({ kind, record }) => kind !== 'image' || !this.#purgedImages.has(record.id))
        this.set({ rows, now: Date.now(), readError: '' })
      },
      readError => this.set({ readError }),
    )

  /** A picture goes back to its own vesk unless another is given. True when it has succeeded. */
  restore({ kind, record, binned }: TrashRow, workspaceId?: string): Promise<boolean> {
    const { sessions, items, images } = this.#api
    return this.#run(() => {
      if (kind === 'session') return sessions.restore(record.id)
      if (kind === 'item') return items.restore(record.id, binned)
      return images.restore(record.id, binned, workspaceId ?? record.workspaceId)
    })
  }

  /** One row after another, but the pictures together. The first failure leaves the rows below it untouched. */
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
        // Asked for one by one, each would wait on its own for a server that can't be reached.
        for (let at = 0; at < pictures.length; at += MAX_PURGES) {
          await this.#purgePictures(pictures.slice(at, at + MAX_PURGES))
        }
      }
    })
  }

  async #purgePictures(entries: PurgeEntry[]): Promise<void> {
    const { purged, skipped, pending } = await this.#api.images.purge(entries)
    for (const id of purged) this.#purgedImages.add(id)
    if (skipped.length > 0) this.set({ notice: t('images.purgeSkipped') })
    else if (pending.length > 0) this.set({ notice: t('images.pendingPurge') })
  }

  async #run(action: () => Promise<unknown>): Promise<boolean> {
    if (this.state.busy) return false
    this.set({ busy: true, readError: '', actionError: '', notice: '' })
    const actionError = await action().then(() => '', failureText)
    // Also after a failure: emptying may have stopped halfway.
    await this.load()
    this.set({ busy: false, actionError })
    return !actionError
  }
}
