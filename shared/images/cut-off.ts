import { jpegFrameAt } from './image-size.ts'
import { ascii, u16le, u32be } from './read-bytes.ts'

/**
 * Whether a file with a readable header ends before its picture does. Data after the end is fine: phones append
 * videos to photos. A GIF's header reader has already walked the whole file.
 */
export function isCutOff(bytes: Uint8Array, mime: string): boolean {
  if (mime === 'image/png') return !hasPngEnd(bytes)
  if (mime === 'image/jpeg') return !hasJpegEnd(bytes)
  return mime === 'image/webp' && 8 + u16le(bytes, 4) + u16le(bytes, 6) * 0x10000 > bytes.length
}

/** A chunk has its length, its tag, its data and a checksum. */
function hasPngEnd(bytes: Uint8Array): boolean {
  for (let at = 8; at + 12 <= bytes.length; at += 12 + u32be(bytes, at)) {
    if (ascii(bytes, at + 4, 'IEND')) return true
  }
  return false
}

/** An end marker before the frame header belongs to a thumbnail. */
function hasJpegEnd(bytes: Uint8Array): boolean {
  const frame = jpegFrameAt(bytes) ?? bytes.length
  for (let at = bytes.lastIndexOf(0xd9); at > frame; at = bytes.lastIndexOf(0xd9, at - 1)) {
    if (bytes[at - 1] === 0xff) return true
  }
  return false
}
