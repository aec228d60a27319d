// Picture headers for tests. They have no pixel data, so they don't decode.
import type { PreparedImage } from '../records/image-store.ts'

type Part = number | string | Part[]

/** Numbers are bytes, texts their character codes. */
export const bytesOf = (...parts: Part[]): Uint8Array<ArrayBuffer> => Uint8Array.from(flatten(parts))

const flatten = (part: Part): number[] => {
  if (Array.isArray(part)) return part.flatMap(flatten)
  return typeof part === 'number' ? [part] : [...part].map(character => character.charCodeAt(0))
}

export const le = (value: number, length = 2): number[] =>
  Array.from({ length }, (_, index) => (value >>> (8 * index)) & 0xff)

export const be = (value: number, length = 2): number[] => le(value, length).reverse()

export const pngHeader = (width: number, height: number) =>
  bytesOf('\x89PNG\r\n\x1a\n', be(13, 4), 'IHDR', be(width, 4), be(height, 4))

export const webpHeader = (tag: string, ...chunk: Part[]) =>
  bytesOf('RIFF', le(0, 4), 'WEBP', tag, le(0, 4), chunk)

export const preparedImage = (changes: Partial<PreparedImage> = {}): PreparedImage => ({
  name: '표지 시안.png',
  mime: 'image/png',
  width: 300,
  height: 200,
  original: pngHeader(300, 200),
  display: webpHeader('VP8X', 'display'),
  thumb: webpHeader('VP8X', 'thumb'),
  ...changes,
})
