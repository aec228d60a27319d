import { storedBytes } from '#shared/images/image-checks.ts'
import { t } from '#shared/language/translate.ts'
import { logFailure } from '#shared/log.ts'
import type { ImageUploadResult, PreparedImage } from '#shared/records/image-store.ts'
import type { OrvanelApi } from '#window-api/api.ts'
import { failureText, stripIpcError } from '../ui/ipc-error.ts'
import { Store } from '../ui/store.ts'
import { formatImageBytes } from './image-bytes.ts'
import { imageName } from './image-name.ts'
import { prepareImage } from './prepare-image.ts'

const MAX_BATCH = 20
const MAX_RUNNING = 2

export interface UploadEntry {
  key: string
  name: string
  clipboard: boolean
  state: 'queued' | 'preparing' | 'uploading' | 'failed' | 'pending-sync'
  /** The message to show. */
  error?: string
  /** Both are removed once the main process has answered, since it keeps the file for a retry. */
  file?: File
  prepared?: PreparedImage
  retryToken?: string
  /** The stored picture of a `pending-sync` entry. */
  imageId?: string
  width?: number
  height?: number
}

export type UploadClient = Pick<OrvanelApi['images'], 'add' | 'retry' | 'discard' | 'usage'>

export const isRunning = ({ state }: UploadEntry): boolean => state === 'preparing' || state === 'uploading'

export const canRetry = ({ state }: UploadEntry): boolean => state === 'failed' || state === 'pending-sync'

/**
 * The upload queue of a vesk. Prepares and sends two pictures at a time, and keeps failed ones until the user retries or
 * removes them. Entries are mutated in place, but every change creates a new list.
 */
export class ImageUploadQueue {
  readonly #workspaceId: string
  readonly #client: UploadClient
  readonly #prepare: typeof prepareImage
  readonly #online: () => boolean
  readonly #entries = new Store<readonly UploadEntry[]>([])
  /** The number of running uploads, including those that were running at a `stop`. */
  #running = 0

  readonly snapshot = this.#entries.get
  readonly subscribe = this.#entries.subscribe

  constructor(
    workspaceId: string,
    client: UploadClient,
    prepare = prepareImage,
    online = () => navigator.onLine,
  ) {
    this.#workspaceId = workspaceId
    this.#client = client
    this.#prepare = prepare
    this.#online = online
  }

  /** Adds the first twenty files. Returns whether there were more. */
  add(files: readonly File[], clipboard = false): boolean {
    const added = files.slice(0, MAX_BATCH).map((file): UploadEntry => {
      const name = imageName(file, new Date(), clipboard)
      return { key: crypto.randomUUID(), name, clipboard, file, state: 'queued' }
    })
    this.#entries.set([...this.snapshot(), ...added])
    this.#startWork()
    return files.length > MAX_BATCH
  }

  retry(key: string): void {
    const entry = this.#find(key)
    if (!entry || !canRetry(entry)) return
    this.#change(entry, { state: 'queued', error: undefined })
    this.#startWork()
  }

  remove(key: string): void {
    const entry = this.#find(key)
    if (!entry || isRunning(entry)) return
    this.#discard(entry.retryToken)
    this.#drop(entry)
  }

  /** Removes the `pending-sync` entries whose pictures have arrived by sync. */
  reconcile(ids: ReadonlySet<string>): void {
    for (const { key, state, imageId } of this.snapshot()) {
      if (state === 'pending-sync' && imageId && ids.has(imageId)) this.remove(key)
    }
  }

  /** Empties the queue. Uploads already passed to the main process continue there. */
  stop(): void {
    for (const entry of this.snapshot()) {
      this.#discard(entry.retryToken)
      Object.assign(entry, WITHOUT_BYTES)
    }
    this.#entries.set([])
  }

  #startWork(): void {
    while (this.#running < MAX_RUNNING) {
      const entry = this.snapshot().find(({ state }) => state === 'queued')
      if (!entry) return
      this.#running++
      this.#change(entry, { state: 'preparing' })
      this.#run(entry)
        .catch(failure => this.#change(entry, { state: 'failed', error: failureText(failure) }))
        .finally(() => {
          this.#running--
          this.#startWork()
        })
    }
  }

  async #run(entry: UploadEntry): Promise<void> {
    if (!this.#online()) throw new Error(t('images.offline'))
    const answer = await this.#send(entry)
    if (!answer) return
    if (!this.#holds(entry)) {
      if (answer.state !== 'ready') this.#discard(answer.retryToken)
    } else if (answer.state === 'ready') {
      this.#drop(entry)
    } else {
      const { state, retryToken, error } = answer
      const imageId = answer.state === 'pending-sync' ? answer.image.id : undefined
      this.#change(entry, { ...WITHOUT_BYTES, state, retryToken, imageId, error: stripIpcError(error) })
    }
  }

  /** Resolves to null if the queue was stopped before the picture was sent. */
  async #send(entry: UploadEntry): Promise<ImageUploadResult | null> {
    if (entry.retryToken) {
      this.#change(entry, { state: 'uploading' })
      return this.#client.retry(entry.retryToken)
    }
    const image = entry.prepared ?? (await this.#prepare(entry.file!, new Date(), entry.clipboard))
    if (!this.#holds(entry)) return null
    this.#change(entry, { prepared: image, width: image.width, height: image.height })
    await this.#checkSpace(storedBytes(image))
    if (!this.#holds(entry)) return null
    this.#change(entry, { state: 'uploading' })
    return this.#client.add({ workspaceId: this.#workspaceId, image })
  }

  /** Throws if the storage has too little space. If that can't be read, uploads anyway: the server checks too. */
  async #checkSpace(required: number): Promise<void> {
    const usage = await this.#client.usage().catch(() => null)
    const available = usage ? Math.max(0, usage.quota - usage.used - usage.reserved) : required
    if (required <= available) return
    throw new Error(
      t('images.quota', { required: formatImageBytes(required), available: formatImageBytes(available) }),
    )
  }

  #discard(retryToken: string | undefined): void {
    if (retryToken) this.#client.discard(retryToken).catch(logFailure('discarding an upload'))
  }

  #change(entry: UploadEntry, changes: Partial<UploadEntry>): void {
    if (!this.#holds(entry)) return
    Object.assign(entry, changes)
    this.#entries.set([...this.snapshot()])
  }

  #drop(entry: UploadEntry): void {
    this.#entries.set(this.snapshot().filter(other => other !== entry))
  }

  #holds(entry: UploadEntry): boolean {
    return this.snapshot().includes(entry)
  }

  #find(key: string): UploadEntry | undefined {
    return this.snapshot().find(entry => entry.key === key)
  }
}

const WITHOUT_BYTES = { file: undefined, prepared: undefined }
