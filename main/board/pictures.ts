import { stat } from 'node:fs/promises'
import { extname, isAbsolute } from 'node:path'

/** What the board needs from the system for picture files. */
export interface Pictures {
  /** Asks the user for a picture file; null when they cancel. */
  choose(): Promise<string | null>
  /** Renders a picture file at a size within a square of `size` pixels, if the system can. */
  thumbnail(path: string, size: number): Promise<Thumbnail>
}

export interface Thumbnail {
  width: number
  height: number
  resized(width: number, height: number): Thumbnail
  jpeg(quality: number): Buffer
  png(): Buffer
}

export const IMAGE_EXTENSIONS = ['png', 'jpg', 'jpeg', 'webp', 'gif']
const MAX_IMAGE_BYTES = 32 * 1024 * 1024

/** Whether a path leads to a picture file that a board accepts. */
export async function isImageFile(path: string): Promise<boolean> {
  if (!isAbsolute(path) || !IMAGE_EXTENSIONS.includes(extname(path).slice(1).toLowerCase())) return false
  const file = await stat(path).catch(() => null)
  return !!file?.isFile() && file.size >= 1 && file.size <= MAX_IMAGE_BYTES
}

/** The picture scaled to a square of `size` pixels; null when it is empty. */
export async function pictureWithin(
  pictures: Pictures,
  path: string,
  size: number,
): Promise<Thumbnail | null> {
  const picture = await pictures.thumbnail(path, size)
  const { width, height } = picture
  if (![width, height].every(side => Number.isFinite(side) && side > 0)) return null
  // Windows uses only the width that it is given.
  const scale = size / Math.max(width, height)
  const scaled = (side: number) => Math.max(1, Math.round(side * scale))
  return scale < 1 ? picture.resized(scaled(width), scaled(height)) : picture
}
