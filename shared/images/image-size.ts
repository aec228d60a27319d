import { t } from '../language/translate.ts'
import { sizeProblem } from './image-checks.ts'
import { ascii, u16be, u16le, u24le, u32be } from './read-bytes.ts'

export interface ImageSize {
  width: number
  height: number
}

/** The size that a picture's header declares, before any orientation; null when it can't be read. Decodes nothing. */
export function readImageSize(bytes: Uint8Array, mime: string): ImageSize | null {
  try {
    return READERS.get(mime)?.(bytes) ?? null
  } catch {
    return null
  }
}

/** Throws, in the UI language, for a picture that is too large to decode. */
export function checkSize(size: ImageSize): void {
  const problem = sizeProblem(size)
  if (problem) throw new Error(t(problem))
}

const READERS = new Map([
  ['image/png', png],
  ['image/gif', gif],
  ['image/webp', webp],
  ['image/jpeg', jpeg],
])

function png(bytes: Uint8Array): ImageSize | null {
  if (!ascii(bytes, 0, '\x89PNG\r\n\x1a\n') || !ascii(bytes, 12, 'IHDR')) return null
  return { width: u32be(bytes, 16), height: u32be(bytes, 20) }
}

const GIF_EXTENSION = 0x21
const GIF_FRAME = 0x2c
const GIF_TRAILER = 0x3b

/** Decoders enlarge the canvas for a frame that reaches beyond it, so every frame counts. */
function gif(bytes: Uint8Array): ImageSize | null {
  if (!ascii(bytes, 0, 'GIF87a') && !ascii(bytes, 0, 'GIF89a')) return null
  let width = u16le(bytes, 6)
  let height = u16le(bytes, 8)
  let frames = 0
  let at = 13 + colourTableLength(bytes[10])
  while (at < bytes.length && bytes[at] !== GIF_TRAILER) {
    if (bytes[at] === GIF_EXTENSION) {
      at = afterSubBlocks(bytes, at + 2)
    } else if (bytes[at] === GIF_FRAME) {
      width = Math.max(width, u16le(bytes, at + 1) + u16le(bytes, at + 5))
      height = Math.max(height, u16le(bytes, at + 3) + u16le(bytes, at + 7))
      // The descriptor, its colour table, and one byte for the LZW code size.
      at = afterSubBlocks(bytes, at + 10 + colourTableLength(bytes[at + 9]) + 1)
      frames++
    } else {
      return null
    }
  }
  return frames ? { width, height } : null
}

const colourTableLength = (flags = 0) => (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0)

function afterSubBlocks(bytes: Uint8Array, start: number): number {
  for (let at = start; at < bytes.length; at += 1 + bytes[at]!) {
    if (bytes[at] === 0) return at + 1
  }
  throw new RangeError('The sub-blocks run past the end of the data')
}

function webp(bytes: Uint8Array): ImageSize | null {
  if (!ascii(bytes, 0, 'RIFF') || !ascii(bytes, 8, 'WEBP')) return null
  if (ascii(bytes, 12, 'VP8X')) return { width: u24le(bytes, 24) + 1, height: u24le(bytes, 27) + 1 }
  if (ascii(bytes, 12, 'VP8L') && bytes[20] === 0x2f) {
    const bits = u16le(bytes, 21) | (u16le(bytes, 23) << 16)
    return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 }
  }
  if (ascii(bytes, 12, 'VP8 ') && ascii(bytes, 23, '\x9d\x01\x2a')) {
    return { width: u16le(bytes, 26) & 0x3fff, height: u16le(bytes, 28) & 0x3fff }
  }
  return null
}

function jpeg(bytes: Uint8Array): ImageSize | null {
  const at = jpegFrameAt(bytes)
  return at === null ? null : { width: u16be(bytes, at + 7), height: u16be(bytes, at + 5) }
}

/** The offset of a JPEG's first frame header. That of a thumbnail is inside another segment, which is skipped. */
export function jpegFrameAt(bytes: Uint8Array): number | null {
  if (!ascii(bytes, 0, '\xff\xd8')) return null
  let at = 2
  while (at + 4 <= bytes.length && bytes[at] === 0xff) {
    const marker = bytes[at + 1]!
    if (marker === 0xff) {
      at += 1 // a fill byte
    } else if (hasNoLength(marker)) {
      at += 2
    } else {
      const length = u16be(bytes, at + 2)
      if (!mayPrecedeScan(marker) || length < 2) return null
      if (isFrameHeader(marker)) return at
      at += 2 + length
    }
  }
  return null
}

const hasNoLength = (marker: number) => marker === 0x01 || (marker >= 0xd0 && marker <= 0xd7)

/** Not a reserved marker, nor the start or end of the image, nor the start of a scan. */
const mayPrecedeScan = (marker: number) => marker >= 0xc0 && ![0xd8, 0xd9, 0xda].includes(marker)

/** The three left out are coding tables and a reserved marker. */
const isFrameHeader = (marker: number) => marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
