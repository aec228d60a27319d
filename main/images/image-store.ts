import { refusal } from '#shared/language/refusal.ts'
import type { Image } from '#shared/records/image.ts'
import type {
  ImagePurgeResult,
  ImageUploadResult,
  ImageUsage,
  ImageVariant,
  PreparedImage,
  TrashedImage,
} from '#shared/records/image-store.ts'

/** The account's pictures: in the cloud, with a cache on this device. */
export interface ImageStore {
  list(workspaceId: string): Promise<Image[]>
  add(input: { workspaceId: string; image: PreparedImage }): Promise<ImageUploadResult>
  retry(token: string): Promise<ImageUploadResult>
  discard(token: string): Promise<void>
  /** Answers once every running request has ended. */
  cancelUploads(): Promise<void>
  /** Answers a data URL. */
  read(id: string, variant: ImageVariant): Promise<string>
  saveOriginal(id: string): Promise<void>
  bin(id: string): Promise<Image>
  trashed(): Promise<TrashedImage[]>
  restore(id: string, seenDeletedAt: string, workspaceId: string): Promise<Image>
  purge(entries: { id: string; seenDeletedAt: string }[]): Promise<ImagePurgeResult>
  usage(): Promise<ImageUsage>
  flushPurges(): Promise<ImagePurgeResult>
  cleanCache(): Promise<void>
  clearCache(): Promise<void>
  /** Ends the store for good. */
  stop(): Promise<void>
}

export interface UnconfiguredImageStoreDeps {
  images: { list(workspaceId: string): Promise<Image[]> }
}

/** Without a server, pictures that another device added are still listed; nothing can be fetched, added or deleted. */
export function unconfiguredImageStore({ images }: UnconfiguredImageStoreDeps): ImageStore {
  return {
    list: workspaceId => images.list(workspaceId),
    add: refuse,
    retry: refuse,
    discard: async () => {},
    cancelUploads: async () => {},
    read: refuse,
    saveOriginal: refuse,
    bin: refuse,
    trashed: async () => [],
    restore: refuse,
    purge: refuse,
    usage: refuse,
    flushPurges: async () => ({ purged: [], skipped: [], pending: [] }),
    cleanCache: async () => {},
    clearCache: async () => {},
    stop: async () => {},
  }
}

const refuse = async () => {
  throw refusal('imageServer')
}
