export type ImageMime = 'image/png' | 'image/jpeg' | 'image/gif' | 'image/webp'

/** A picture of the cloud store, as this device's database knows it. */
export interface Image {
  id: string
  workspaceId: string
  /** Names the upload under which the store keeps the picture. */
  storageAttempt: string
  name: string
  mime: ImageMime
  width: number
  height: number
  bytes: number
  createdAt: string
  updatedAt: string
  /** Set while the picture is in the trash. */
  deletedAt: string | null
  tagIds: string[]
}
