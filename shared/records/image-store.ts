import type { Image, ImageMime } from './image.ts'

/** A picture as the window sends it: the file, and two smaller WebP copies. */
export interface PreparedImage {
  name: string
  mime: ImageMime
  width: number
  height: number
  original: Uint8Array
  display: Uint8Array
  thumb: Uint8Array
}

export type ImageVariant = 'original' | 'display' | 'thumb'

/** `pending-sync`: the store has the picture, but this device couldn't save its row yet. */
export type ImageUploadResult =
  | { state: 'ready'; image: Image }
  | { state: 'pending-sync'; image: Image; retryToken: string; error: string }
  | { state: 'failed'; retryToken: string; error: string }

export interface TrashedImage extends Image {
  purgeAt: string
  /** The user has chosen to delete it for good; the store doesn't know yet. */
  pendingPurge: boolean
}

/** A picture in the trash that the user has deleted for good, with the deletion time that they saw. */
export interface PurgeEntry {
  id: string
  seenDeletedAt: string
}

/** Ids of pictures. */
export interface ImagePurgeResult {
  purged: string[]
  skipped: string[]
  pending: string[]
}

/** In bytes. */
export interface ImageUsage {
  used: number
  reserved: number
  quota: number
}
