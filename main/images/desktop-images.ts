import type { Clock } from '#main/clock.ts'
import type { Queryable } from '#main/database/queryable.ts'
import { writeChosenFile } from '#main/files/write-atomically.ts'
import {
  IMAGE_VARIANTS,
  isImageId,
  MAX_PURGES,
  validatePreparedImage,
  variantMime,
} from '#shared/images/image-checks.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { Image } from '#shared/records/image.ts'
import type {
  ImagePurgeResult,
  ImageUploadResult,
  ImageUsage,
  ImageVariant,
  PreparedImage,
  PurgeEntry,
  TrashedImage,
} from '#shared/records/image-store.ts'
import { isInstant } from '#shared/records/reading.ts'
import { fileName } from './file-name.ts'
import { ImageCache } from './image-cache.ts'
import { ImageDownloads } from './image-downloads.ts'
import { ImageOperations, type ImageOperationsDeps, type Operation } from './image-operations.ts'
import { SqliteImageRepo } from './image-repository.ts'
import { ImageServer } from './image-server.ts'
import { ImageTrash, isPurgeEntry } from './image-trash.ts'
import { ImageUploads, type PictureCards } from './image-uploads.ts'

export interface DesktopImagesDeps extends ImageOperationsDeps {
  db: Queryable
  cards: PictureCards
  clock: Clock
  /** The API server. */
  origin: string | undefined
  /** The profile's folder. */
  directory: string
  /** Asks where to save a file; null when the user cancels. */
  savePath(name: string): Promise<string | null>
}

/** The account's pictures: stored in the cloud, cached on this device. Checks the input of windows, and delegates. */
export class DesktopImages {
  readonly #deps: DesktopImagesDeps
  readonly #images: SqliteImageRepo
  readonly #operations: ImageOperations
  readonly #server: ImageServer
  readonly #cache: ImageCache
  readonly #uploads: ImageUploads
  readonly #downloads: ImageDownloads
  readonly #trash: ImageTrash

  constructor(deps: DesktopImagesDeps) {
    this.#deps = deps
    this.#images = new SqliteImageRepo(deps.db)
    this.#operations = new ImageOperations(deps)
    this.#server = new ImageServer(deps.origin)
    this.#cache = new ImageCache(deps.directory, this.#images)
    const common = { ...deps, operations: this.#operations, server: this.#server, cache: this.#cache }
    this.#uploads = new ImageUploads(common)
    this.#downloads = new ImageDownloads(deps.owner, this.#cache)
    this.#trash = new ImageTrash({ ...common, images: this.#images })
  }

  async list(workspaceId: string): Promise<Image[]> {
    this.#operations.gate()
    return this.#images.list(checkedId(workspaceId))
  }

  /** Refuses invalid input; once the upload has begun, a failure is an answer with a retry token. */
  async add(input: { workspaceId: string; image: PreparedImage }): Promise<ImageUploadResult> {
    this.#operations.gate()
    const workspaceId = checkedId(input?.workspaceId)
    const image = validatePreparedImage(input.image)
    if (!(await this.#images.hasVesk(workspaceId))) throw refusal('imageVeskGone')
    return this.#uploads.add(workspaceId, image)
  }

  async retry(retryToken: string): Promise<ImageUploadResult> {
    this.#operations.gate()
    return this.#uploads.retry(checkedId(retryToken))
  }

  async discard(retryToken: string): Promise<void> {
    this.#uploads.discard(checkedId(retryToken))
  }

  /** Cancels every running request, not only uploads, and waits until they have ended. */
  cancelUploads(): Promise<void> {
    return this.#operations.cancelAll()
  }

  usage(): Promise<ImageUsage> {
    return this.#operations.run(operation => this.#server.usage(operation))
  }

  /** Answers a data URL. Only a GIF is shown in its original, for the animation. */
  read(id: string, variant: ImageVariant): Promise<string> {
    return this.#operations.run(async operation => {
      if (!IMAGE_VARIANTS.includes(variant)) throw refusal('imageVariant')
      const image = await this.#get(operation, id)
      if (variant === 'original' && image.mime !== 'image/gif') throw refusal('imageOriginalRead')
      const bytes = await this.#bytes(operation, image, variant)
      return `data:${variantMime(image.mime, variant)};base64,${Buffer.from(bytes).toString('base64')}`
    })
  }

  saveOriginal(id: string): Promise<void> {
    return this.#operations.run(async operation => {
      const image = await this.#get(operation, id)
      const path = await this.#deps.savePath(fileName(image))
      if (path !== null) await writeChosenFile(path, await this.#bytes(operation, image, 'original'))
    })
  }

  async bin(id: string): Promise<Image> {
    this.#operations.gate()
    return this.#images.bin(checkedId(id), this.#deps.clock.now().toISOString())
  }

  async trashed(): Promise<TrashedImage[]> {
    this.#operations.gate()
    return this.#trash.list()
  }

  async restore(id: string, seenDeletedAt: string, workspaceId: string): Promise<Image> {
    this.#operations.gate()
    if (!isInstant(seenDeletedAt)) throw refusal('imageRestoreStamp')
    return this.#trash.restore(checkedId(id), seenDeletedAt, checkedId(workspaceId))
  }

  async purge(entries: PurgeEntry[]): Promise<ImagePurgeResult> {
    this.#operations.gate()
    if (!isPurgeList(entries)) throw refusal('imagePurgeStamp')
    return this.#trash.purge(entries)
  }

  flushPurges(): Promise<ImagePurgeResult> {
    return this.#trash.flush()
  }

  cleanCache(): Promise<void> {
    return this.#cache.clean()
  }

  async clearCache(): Promise<void> {
    await this.#operations.cancelAll()
    await this.#cache.clear()
  }

  /** Stops the store permanently. */
  stop(): void {
    this.#operations.stop()
    this.#uploads.discardAll()
  }

  async #bytes(operation: Operation, image: Image, variant: ImageVariant): Promise<Uint8Array> {
    const bytes = await this.#downloads.bytes(operation, image, variant)
    // The picture may have been purged during the download.
    await this.#get(operation, image.id)
    return bytes
  }

  /** The picture, live or in the trash. */
  async #get(operation: Operation, id: string): Promise<Image> {
    const image = await this.#images.get(checkedId(id))
    operation.gate()
    if (image) return image
    await this.#cache.remove(id)
    throw refusal('imageMissing')
  }
}

function checkedId(id: unknown): string {
  if (!isImageId(id)) throw refusal('imageId')
  return id
}

const isPurgeList = (entries: PurgeEntry[]) =>
  Array.isArray(entries) &&
  entries.length >= 1 &&
  entries.length <= MAX_PURGES &&
  entries.every(isPurgeEntry) &&
  new Set(entries.map(entry => entry.id)).size === entries.length
