import { expect, test } from 'vitest'
import { isCutOff } from './cut-off.ts'
import { checkSize, readImageSize } from './image-size.ts'
import { be, bytesOf, le, pngHeader, webpHeader } from './testing.ts'

const gif = (...blocks: Parameters<typeof bytesOf>) =>
  bytesOf('GIF89a', le(100), le(100), 0x80, 0, 0, 'rgbrgb', blocks)
const gifFrame = (left: number, width: number) => [
  [0x2c, le(left), le(0), le(width), le(10)],
  [0x80, 'rgbrgb', 2, 3, 'lzw', 0],
]
const segment = (marker: number, ...content: Parameters<typeof bytesOf>) => [
  [0xff, marker, be(bytesOf(content).length + 2)],
  content,
]
const frame = (marker: number, width: number, height: number) => segment(marker, 8, be(height), be(width))
const jpeg = (...segments: Parameters<typeof bytesOf>) => bytesOf(0xff, 0xd8, segments)

const readable: [string, string, Uint8Array, number, number][] = [
  ['a PNG', 'png', pngHeader(4_000_000_000, 7), 4_000_000_000, 7],
  [
    'a GIF whose frame reaches past the screen',
    'gif',
    gif(0x21, 0xfe, 2, 'hi', 0, gifFrame(80, 50)),
    130,
    100,
  ],
  ['an extended WebP', 'webp', webpHeader('VP8X', le(0, 4), le(69_999, 3), le(299, 3)), 70_000, 300],
  ['a lossless WebP', 'webp', webpHeader('VP8L', 0x2f, le(74 | (16_383 << 14) | (7 << 29), 4)), 75, 16_384],
  ['a lossy WebP', 'webp', webpHeader('VP8 ', le(0, 3), '\x9d\x01\x2a', le(0xc000 | 150), le(100)), 150, 100],
  [
    'a progressive JPEG after a thumbnail, a Huffman table and fill bytes',
    'jpeg',
    jpeg(segment(0xe1, frame(0xc0, 16, 16)), frame(0xc4, 1, 1), 0xff, 0xff, 0xd0, frame(0xc2, 640, 480)),
    640,
    480,
  ],
]

test.each(readable)('%s gives its size, and none when cut off anywhere', (_, type, bytes, width, height) => {
  expect(readImageSize(bytes, `image/${type}`)).toEqual({ width, height })
  for (let length = 0; length < bytes.length; length++) {
    expect(readImageSize(bytes.subarray(0, length), `image/${type}`), `${length} bytes`).toBeNull()
  }
})

test('a later frame of a GIF counts too', () => {
  const bomb = gif(gifFrame(0, 10), gifFrame(60_000, 60_000), 0x3b)
  expect(readImageSize(bomb, 'image/gif')).toEqual({ width: 120_000, height: 100 })
})

test.each([
  ['another type', 'jpeg', pngHeader(1, 1)],
  ['an unknown type', 'bmp', pngHeader(1, 1)],
  ['a GIF without a frame', 'gif', gif(0x3b)],
  ['a GIF with an unknown block', 'gif', gif(gifFrame(0, 1), 0x55)],
  ['a WebP with an unknown chunk', 'webp', webpHeader('ALPH', le(0, 4), le(1, 3), le(1, 3))],
  ['a JPEG whose scan comes first', 'jpeg', jpeg(segment(0xda), frame(0xc0, 1, 1))],
  ['a JPEG with a segment of no length', 'jpeg', jpeg(0xff, 0xe0, be(0), frame(0xc0, 1, 1))],
  ['a JPEG with stray bytes', 'jpeg', jpeg(0, frame(0xc0, 1, 1))],
])('%s has no size', (_, type, bytes) => {
  expect(readImageSize(bytes, `image/${type}`)).toBeNull()
})

test.each([
  [
    'png',
    bytesOf(
      [...pngHeader(1, 1)],
      'depth',
      'crc.',
      be(4, 4),
      'IDAT',
      'IEND',
      'crc.',
      be(0, 4),
      'IEND',
      'crc.',
    ),
  ],
  ['jpeg', jpeg(segment(0xe1, 0xff, 0xd9), frame(0xc0, 1, 1), segment(0xda), 'scan', 0xd9, 0xff, 0xd9)],
  ['webp', bytesOf('RIFF', le(26, 4), 'WEBPVP8X', le(0, 4), le(0, 4), le(0, 3), le(0, 3), 'data')],
])('a %s that is cut off after its header is noticed; data after its end is fine', (type, bytes) => {
  const mime = `image/${type}`
  expect([isCutOff(bytes, mime), isCutOff(bytesOf([...bytes], 'video'), mime)]).toEqual([false, false])
  for (let length = 0; length < bytes.length; length++) {
    const cut = bytes.subarray(0, length)
    expect(!readImageSize(cut, mime) || isCutOff(cut, mime), `${length} bytes`).toBe(true)
  }
})

test('a picture has at most 20,000 pixels a side and 100 million in all', () => {
  checkSize({ width: 10_000, height: 10_000 })
  checkSize({ width: 20_000, height: 1 })
  expect(() => checkSize({ width: 20_001, height: 10 })).toThrow('1~20000픽셀')
  expect(() => checkSize({ width: 10, height: 0 })).toThrow('1~20000픽셀')
  expect(() => checkSize({ width: 10_000, height: 10_001 })).toThrow('1억 화소')
})
