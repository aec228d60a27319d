import { expect, test } from 'vitest'
import { type RefusalName, refusalText } from '../language/refusal.ts'
import { readImage, validatePreparedImage } from './image-checks.ts'
import { bytesOf, preparedImage } from './testing.ts'

test('a prepared picture passes as it is', () => {
  const image = preparedImage({ name: '가'.repeat(255) })
  expect(validatePreparedImage(image)).toEqual(image)
})

test.each<[string, object, RefusalName]>([
  ['an eighth key', { path: '/' }, 'imageInfo'],
  ['a long name', { name: 'a'.repeat(256) }, 'imageName'],
  ['a tab', { name: 'a\tb' }, 'imageName'],
  ['a backslash', { name: 'a\\b' }, 'imageName'],
  ['U+0085', { name: 'a\x85' }, 'imageName'],
  ['another type', { mime: 'image/svg+xml' }, 'imageMime'],
  ['half a pixel', { width: 1.5 }, 'imageDimensions'],
  ['a large thumbnail', { thumb: new Uint8Array(2_097_153) }, 'imageBytes'],
  ['a list for bytes', { original: [0x89, 0x50, 0x4e, 0x47] }, 'imageBytes'],
  ['a JPEG as the display copy', { display: bytesOf(0xff, 0xd8, 0xff) }, 'imageSignature'],
  ['a WebP of 11 bytes', { thumb: bytesOf('RIFF0000WEB') }, 'imageSignature'],
])('a prepared picture with %s is refused', (_, changes, reason) => {
  expect(() => validatePreparedImage({ ...preparedImage(), ...changes })).toThrow(refusalText(reason))
})

const ID = 'abcdef00-0000-4000-8000-000000000000'
const row = {
  ...{ id: ID, workspaceId: ID, storageAttempt: ID, name: 'a\x85.png', mime: 'image/png' },
  ...{ width: 1, height: 1, bytes: 1, createdAt: '2026-01-01', updatedAt: '2026-01-01', deletedAt: null },
}

test('the server’s row starts without tags', () => {
  expect(readImage({ ...row, tagIds: ['x'] }, ID)).toEqual({ ...row, tagIds: [] })
})

test.each([
  { id: ID.replace('a', 'b') },
  { storageAttempt: ID.toUpperCase() },
  { name: '../a.png' },
  { bytes: 33_554_433 },
  { deletedAt: undefined },
])('a server row with %o is refused', changes => {
  expect(() => readImage({ ...row, ...changes }, ID)).toThrow(refusalText('imageServerRow'))
})
