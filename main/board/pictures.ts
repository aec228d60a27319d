/** What the board needs of the desktop to take in picture files. */
export interface Pictures {
  /** Asks the user for a picture file; null when they cancel. */
  choose(): Promise<string | null>
  /** The picture of a file within a square of `size` pixels; null when the file holds none. */
  thumbnail(path: string, size: number): Promise<Thumbnail | null>
}

export interface Thumbnail {
  width: number
  height: number
  resized(width: number, height: number): Thumbnail
  jpeg(quality: number): Buffer
  png(): Buffer
}
