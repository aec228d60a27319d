import { mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileAtomically } from '#main/files/write-atomically.ts'
import { isImageId } from '#shared/images/image-checks.ts'
import { logFailure } from '#shared/log.ts'
import type { Image } from '#shared/records/image.ts'
import type { ImageVariant } from '#shared/records/image-store.ts'
import type { Operation } from './image-operations.ts'
import type { SqliteImageRepo } from './image-repository.ts'

/** Originals are never cached. */
type Copy = Exclude<ImageVariant, 'original'>

/** The display copies and thumbnails on this device, a folder for each picture. Ids must have been checked. */
export class ImageCache {
  readonly #folder: string
  readonly #images: SqliteImageRepo

  constructor(profileDirectory: string, images: SqliteImageRepo) {
    this.#folder = join(profileDirectory, 'image-cache')
    this.#images = images
  }

  get(id: string, copy: Copy): Promise<Buffer | null> {
    return readFile(this.#file(id, copy)).catch(() => null)
  }

  /** Never fails: a copy that couldn't be stored is downloaded again. */
  async put(
    operation: Operation,
    { id, storageAttempt }: Image,
    copy: Copy,
    bytes: Uint8Array,
  ): Promise<void> {
    try {
      if ((await this.#images.get(id))?.storageAttempt !== storageAttempt) return
      operation.gate()
      await mkdir(join(this.#folder, id), { recursive: true, mode: 0o700 })
      operation.gate()
      await writeFileAtomically(this.#file(id, copy), bytes)
    } catch (error) {
      if (!operation.signal.aborted) logFailure('caching a picture')(error)
    }
  }

  remove(id: string): Promise<void> {
    return removeFolder(join(this.#folder, id))
  }

  /** Removes the copies of pictures that have no row any more. Pictures in the trash keep theirs. */
  async clean(): Promise<void> {
    const names = await readdir(this.#folder).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return []
      throw error
    })
    const known = new Set(await this.#images.ids())
    for (const name of names) if (isImageId(name) && !known.has(name)) await this.remove(name)
  }

  clear(): Promise<void> {
    return removeFolder(this.#folder)
  }

  #file(id: string, copy: Copy): string {
    return join(this.#folder, id, `${copy}.webp`)
  }
}

const removeFolder = (path: string) => rm(path, { recursive: true, force: true })
