import { fitsVariant, imageBytesMatch, isImageId, variantMime } from '#shared/images/image-checks.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { Image } from '#shared/records/image.ts'
import type { ImageVariant } from '#shared/records/image-store.ts'
import type { ImageCache } from './image-cache.ts'
import { type Operation, REQUEST_MS } from './image-operations.ts'

const MAX_DOWNLOADS = 4

/** The bytes of a picture's variant: from the cache, or from the back end's storage, four downloads at a time. */
export class ImageDownloads {
  readonly #owner: string | undefined
  readonly #cache: ImageCache
  /** In order of arrival. */
  readonly #waiting = new Set<() => void>()
  #running = 0

  constructor(owner: string | undefined, cache: ImageCache) {
    this.#owner = owner
    this.#cache = cache
  }

  async bytes(operation: Operation, image: Image, variant: ImageVariant): Promise<Uint8Array> {
    const cached = variant !== 'original' && (await this.#cache.get(image.id, variant))
    if (cached && isValid(cached, image, variant)) return cached
    // Checked, since it comes from a synced row and becomes part of a path.
    if (!isImageId(image.storageAttempt)) throw refusal('imageId')

    await this.#takeSlot(operation.signal)
    try {
      return await this.#download(operation, image, variant)
    } finally {
      this.#releaseSlot()
    }
  }

  async #download(operation: Operation, image: Image, variant: ImageVariant): Promise<Uint8Array> {
    await operation.accessToken()
    const path = [this.#owner, image.id, image.storageAttempt, variant].join('/')
    const bytes = await operation.online().downloadImage(path, operation.within(REQUEST_MS))
    if (!fitsVariant(bytes.length, variant)) throw refusal('imageReadSize')
    if (!isValid(bytes, image, variant)) throw refusal('imageReadBytes')
    operation.gate()
    if (variant !== 'original') await this.#cache.put(operation, image, variant, bytes)
    return bytes
  }

  async #takeSlot(signal: AbortSignal): Promise<void> {
    signal.throwIfAborted()
    if (this.#running < MAX_DOWNLOADS) {
      this.#running++
      return
    }
    await new Promise<void>((resolve, reject) => {
      this.#waiting.add(resolve)
      signal.addEventListener('abort', () => {
        this.#waiting.delete(resolve)
        reject(signal.reason)
      })
    })
  }

  /** Passes the slot directly to the first waiting download, so that no later one can take it. */
  #releaseSlot(): void {
    const [next] = this.#waiting
    if (next) {
      this.#waiting.delete(next)
      next()
    } else {
      this.#running--
    }
  }
}

const isValid = (bytes: Uint8Array, image: Image, variant: ImageVariant) =>
  fitsVariant(bytes.length, variant) &&
  (variant !== 'original' || bytes.length === image.bytes) &&
  imageBytesMatch(bytes, variantMime(image.mime, variant))
