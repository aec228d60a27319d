import type { Clock } from '#main/clock.ts'
import type { Queryable } from '#main/database/queryable.ts'
import { LateTrash, purgeAt } from '#main/database/trash-time.ts'
import { isImageId } from '#shared/images/image-checks.ts'
import { refusal } from '#shared/language/refusal.ts'
import { logFailure } from '#shared/log.ts'
import type { Image } from '#shared/records/image.ts'
import type { ImagePurgeResult, PurgeEntry, TrashedImage } from '#shared/records/image-store.ts'
import { isInstant } from '#shared/records/reading.ts'
import { SerialQueue } from '#shared/serial-queue.ts'
import type { ImageCache } from './image-cache.ts'
import { type ImageOperations, type Operation, REQUEST_MS } from './image-operations.ts'
import type { SqliteImageRepo } from './image-repository.ts'
import type { ImageServer, ServerAnswer } from './image-server.ts'
import type { PictureCards } from './image-uploads.ts'
import { PurgeEntries } from './purge-entries.ts'

type Outcome = keyof ImagePurgeResult
const OUTCOMES: Outcome[] = ['purged', 'skipped', 'pending']

/** Awaits a request and passes its answer on, but records whether it failed. */
type Ask = <Answer>(request: Promise<Answer>) => Promise<Answer>

export interface ImageTrashDeps {
  db: Queryable
  images: SqliteImageRepo
  operations: ImageOperations
  server: ImageServer
  cache: ImageCache
  cards: PictureCards
  clock: Clock
}

/** Pictures in the trash: restores them, and has the server delete them for good. */
export class ImageTrash {
  readonly #deps: ImageTrashDeps
  readonly #entries: PurgeEntries
  readonly #late: LateTrash
  /** Restores and purge requests run one at a time, so that a restored picture is never purged. */
  readonly #turns = new SerialQueue()
  /** Deleted from the server. The device keeps the row until the deletion is synced. */
  readonly #purged = new Set<string>()
  /** Purge requests to which the server hasn't answered. */
  readonly #unconfirmed = new Set<string>()
  #flushing: Promise<ImagePurgeResult> | null = null
  /** False once a request of the newest flush got no answer. The others would each wait for the same time-out. */
  #reachable = true

  constructor(deps: ImageTrashDeps) {
    this.#deps = deps
    this.#entries = new PurgeEntries(deps.db)
    this.#late = new LateTrash(deps.db)
  }

  async list(): Promise<TrashedImage[]> {
    const [binned, entries] = await Promise.all([this.#deps.images.listTrash(), this.#entries.list()])
    const start = await this.#late.start((_id, binned) => binned)
    /** The picture itself was thrown away, or its vesk was deleted. */
    const startOf = ({ id, workspaceId, deletedAt }: Image) =>
      [id, workspaceId].map(thrownAway => start(thrownAway, deletedAt!)).sort()[1]!
    const queued = new Map(entries.map(entry => [entry.id, entry.seenDeletedAt]))
    return binned
      .filter(image => !this.#purged.has(image.id))
      .map(image => ({
        ...image,
        purgeAt: purgeAt(startOf(image)),
        pendingPurge: queued.get(image.id) === image.deletedAt,
      }))
  }

  restore(id: string, seenDeletedAt: string, workspaceId: string): Promise<Image> {
    const { db, images, operations, cards, clock } = this.#deps
    return this.#turns.run(async () => {
      if (this.#unconfirmed.has(id)) await operations.run(operation => this.#confirm(operation, id))
      if (this.#purged.has(id)) throw refusal('imageGone')
      operations.gate()
      return db.transaction(async () => {
        const before = await images.get(id)
        const restored = await images.restore(id, workspaceId, seenDeletedAt, clock.now().toISOString())
        await this.#entries.drop({ id, seenDeletedAt })
        return before?.workspaceId === workspaceId ? restored : cards.recordImage(restored)
      })
    })
  }

  async purge(entries: PurgeEntry[]): Promise<ImagePurgeResult> {
    const outcomes = new Map<string, Outcome>()
    await this.#deps.db.transaction(async () => {
      for (const entry of entries) {
        if (await this.#isBinned(entry)) {
          await this.#deps.images.settleBin(entry.id, entry.seenDeletedAt)
          await this.#entries.put(entry)
        } else outcomes.set(entry.id, 'skipped')
      }
    })
    const flush = async () => {
      const flushed = await this.flush()
      for (const outcome of OUTCOMES) {
        for (const id of flushed[outcome]) if (!outcomes.has(id)) outcomes.set(id, outcome)
      }
    }
    // A flush that is already running may have read its entries before these were stored.
    const joins = this.#flushing !== null
    await flush()
    if (joins && this.#reachable && entries.some(({ id }) => !outcomes.has(id))) await flush()

    const result = emptyResult()
    for (const { id } of entries) result[outcomes.get(id) ?? 'pending'].push(id)
    return result
  }

  /** Sends the stored purges; failed ones stay for the next time. A second call joins the running flush. */
  flush(): Promise<ImagePurgeResult> {
    this.#flushing ??= this.#deps.operations
      .run(operation => this.#flush(operation))
      .finally(() => {
        this.#flushing = null
      })
    return this.#flushing
  }

  async #flush(operation: Operation): Promise<ImagePurgeResult> {
    this.#reachable = true
    const entries = await this.#entries.list()
    if (!entries.every(isPurgeEntry)) throw refusal('imagePendingRead')

    const result = emptyResult()
    const ask = <Answer>(request: Promise<Answer>) =>
      request.catch(error => {
        this.#reachable = false
        throw error
      })
    const outcomeOf = async (entry: PurgeEntry): Promise<Outcome> => {
      operation.gate()
      if (await this.#dropIfStale(entry)) return 'skipped'
      if (!this.#reachable) return 'pending'
      const row = await ask(operation.online().imageRow('images', entry.id, operation.within(REQUEST_MS)))
      // The back end doesn't know yet that the picture is in the trash, and would skip the purge.
      if (row && row.deleted_at !== entry.seenDeletedAt) return 'pending'
      return this.#turns.run(() => this.#request(operation, entry, ask))
    }
    for (const entry of entries) result[await outcomeOf(entry).catch((): Outcome => 'pending')].push(entry.id)
    return result
  }

  async #request(operation: Operation, entry: PurgeEntry, ask: Ask): Promise<Outcome> {
    const { id, seenDeletedAt } = entry
    // The picture may have been restored while the back end was read.
    if (await this.#dropIfStale(entry)) return 'skipped'
    this.#unconfirmed.add(id)
    const outcome = readOutcome(await ask(this.#deps.server.purge(operation, id, seenDeletedAt)), id)
    if (outcome === 'pending') return outcome

    this.#unconfirmed.delete(id)
    if (outcome === 'purged') {
      this.#purged.add(id)
      await this.#deps.cache.remove(id).catch(logFailure('removing a cached picture'))
    }
    await this.#entries.drop(entry)
    return outcome
  }

  /** Asks whether a purge without an answer was carried out. */
  async #confirm(operation: Operation, id: string): Promise<void> {
    const answer = await this.#deps.server.lookUp(operation, id).catch(() => null)
    if (answer?.status === 410) this.#purged.add(id)
    else if (answer?.status !== 200) throw refusal('imagePurgeResult')
    this.#unconfirmed.delete(id)
  }

  async #dropIfStale(entry: PurgeEntry): Promise<boolean> {
    if (await this.#isBinned(entry)) return false
    await this.#entries.drop(entry)
    return true
  }

  async #isBinned({ id, seenDeletedAt }: PurgeEntry): Promise<boolean> {
    return (await this.#deps.images.get(id))?.deletedAt === seenDeletedAt
  }
}

export const isPurgeEntry = (entry: PurgeEntry | undefined): boolean =>
  isImageId(entry?.id) && isInstant(entry.seenDeletedAt)

const emptyResult = (): ImagePurgeResult => ({ purged: [], skipped: [], pending: [] })

function readOutcome({ status, data }: ServerAnswer, id: string): Outcome {
  const [outcome, another] = OUTCOMES.filter(name => Array.isArray(data[name]) && data[name].includes(id))
  if (status !== 200 || !outcome || another) throw refusal('imagePurgeResult')
  return outcome
}
