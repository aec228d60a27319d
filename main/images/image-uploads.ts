import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Clock } from '#main/clock.ts'
import { errorMessage } from '#shared/error-message.ts'
import { readImage, storedBytes } from '#shared/images/image-checks.ts'
import { refusal, refusalText } from '#shared/language/refusal.ts'
import type { Image } from '#shared/records/image.ts'
import type { ImageUploadResult, PreparedImage } from '#shared/records/image-store.ts'
import type { ImageCache } from './image-cache.ts'
import { type ImageOperations, type Operation, REQUEST_MS } from './image-operations.ts'
import { type ImageManifest, type ImageServer, manifestOf, type ServerAnswer } from './image-server.ts'
import { uploadFailure } from './upload-failure.ts'

const MAX_PENDING = 20
const TRIES = 4
const BUSY_PAUSE_MS = 1000
const VESK_WAIT_MS = 20_000
const VESK_POLL_MS = 250

/** What pictures need from the board, where each has a card. */
export interface PictureCards {
  /** Stores the row of an uploaded picture, with a card at the end of its board; repeating it changes nothing. */
  recordImage(image: Image): Promise<Image>
}

export interface ImageUploadsDeps {
  operations: ImageOperations
  server: ImageServer
  cache: ImageCache
  cards: PictureCards
  clock: Clock
}

interface PendingUpload {
  /** The picture's id and the retry token. A retry sends the same id, so the server stores the picture once. */
  id: string
  manifest: ImageManifest
  image: PreparedImage
  running?: Promise<ImageUploadResult>
}

/** The uploads that are running or have failed. They are kept in memory only. */
export class ImageUploads {
  readonly #deps: ImageUploadsDeps
  readonly #pending = new Map<string, PendingUpload>()

  constructor(deps: ImageUploadsDeps) {
    this.#deps = deps
  }

  async add(workspaceId: string, image: PreparedImage): Promise<ImageUploadResult> {
    const manifest = await this.#deps.operations.run(async operation => {
      const described = await manifestOf(workspaceId, image)
      operation.gate()
      return described
    })
    if (this.#pending.size >= MAX_PENDING) throw refusal('imageRetained')
    const upload = { id: randomUUID(), manifest, image }
    this.#pending.set(upload.id, upload)
    return this.#start(upload, false)
  }

  retry(token: string): Promise<ImageUploadResult> {
    const upload = this.#pending.get(token)
    if (!upload) throw refusal('imageRetryMissing')
    return upload.running ?? this.#start(upload, true)
  }

  discard(token: string): void {
    this.#pending.delete(token)
  }

  discardAll(): void {
    this.#pending.clear()
  }

  #start(upload: PendingUpload, isRetry: boolean): Promise<ImageUploadResult> {
    upload.running = this.#deps.operations
      .run(operation => this.#upload(operation, upload, isRetry))
      .catch(error => ({ state: 'failed' as const, retryToken: upload.id, error: errorMessage(error) }))
      .finally(() => {
        upload.running = undefined
      })
    return upload.running
  }

  async #upload(operation: Operation, upload: PendingUpload, isRetry: boolean): Promise<ImageUploadResult> {
    const { cards, cache, clock } = this.#deps
    let answer = await this.#send(operation, upload, isRetry)
    for (let tries = 1; tries < TRIES && isBusy(answer); tries++) {
      await sleep(BUSY_PAUSE_MS, undefined, { signal: operation.signal })
      answer = await this.#send(operation, upload, true)
    }
    if (answer.status !== 200) throw new Error(uploadFailure(answer, storedBytes(upload.image), clock.now()))

    const stored = readImage(answer.data.image, upload.id)
    operation.online()
    const image = await cards.recordImage(stored).catch(() => null)
    if (!image) {
      return {
        state: 'pending-sync',
        image: stored,
        retryToken: upload.id,
        error: refusalText('imageMirror'),
      }
    }
    operation.gate()
    await cache.put(operation, image, 'thumb', upload.image.thumb)
    await cache.put(operation, image, 'display', upload.image.display)
    this.#pending.delete(upload.id)
    return { state: 'ready', image }
  }

  async #send(operation: Operation, { id, manifest, image }: PendingUpload, isRetry: boolean) {
    const { server } = this.#deps
    if (isRetry) {
      // Perhaps only the answer was lost.
      const known = await server.lookUp(operation, id)
      if (known.status !== 404) return known
    }
    await this.#waitForVesk(operation, manifest.workspaceId)
    return server.upload(operation, id, manifest, image)
  }

  /** A new vesk may not have been uploaded to the back end yet. */
  async #waitForVesk(operation: Operation, id: string): Promise<void> {
    const now = () => this.#deps.clock.now().getTime()
    const deadline = now() + VESK_WAIT_MS
    for (;;) {
      const row = await operation.online().imageRow('workspaces', id, operation.within(REQUEST_MS))
      operation.online()
      if (row?.deleted_at) throw refusal('imageVeskGone')
      if (row) return
      if (now() >= deadline) throw refusal('imageVeskSync')
      await sleep(VESK_POLL_MS, undefined, { signal: operation.signal })
    }
  }
}

const isBusy = ({ status, data }: ServerAnswer) => status === 503 && data.reason === 'busy'
