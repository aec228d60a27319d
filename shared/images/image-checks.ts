import { refusal } from '../language/refusal.ts'
import type { Image, ImageMime } from '../records/image.ts'
import type { ImageVariant, PreparedImage } from '../records/image-store.ts'
import { fieldsOf, isInstant, isText, isUuid } from '../records/reading.ts'
import { ascii } from './read-bytes.ts'

const MIB = 1024 ** 2

export const TYPES: readonly ImageMime[] = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']
/** Also their order in the body of an upload. */
export const IMAGE_VARIANTS: readonly ImageVariant[] = ['original', 'display', 'thumb']
/** How many pictures one request may delete for good. */
export const MAX_PURGES = 100
export const IMAGE_BYTE_LIMITS: Record<ImageVariant, number> = {
  original: 32 * MIB,
  display: 8 * MIB,
  thumb: 2 * MIB,
}
export const IMAGE_MAX_PIXELS = 100_000_000
export const IMAGE_NAME_LENGTH = 255
const MAX_SIDE = 20_000
const PREPARED_KEYS = ['name', 'mime', 'width', 'height', ...IMAGE_VARIANTS]

/** The check that the window runs before it sends a picture, and the main process again when it arrives. */
export function validatePreparedImage(raw: unknown): PreparedImage {
  if (!isPlainWith(raw, PREPARED_KEYS)) throw refusal('imageInfo')
  const described = metadata(raw)
  const checked = (variant: ImageVariant) => {
    const bytes = raw[variant]
    if (!(bytes instanceof Uint8Array) || !fitsVariant(bytes.length, variant)) throw refusal('imageBytes')
    if (!imageBytesMatch(bytes, variantMime(described.mime, variant))) throw refusal('imageSignature')
    return bytes
  }
  return { ...described, original: checked('original'), display: checked('display'), thumb: checked('thumb') }
}

export function metadata(value: unknown): Omit<PreparedImage, ImageVariant> {
  const { name, mime, width, height } = fieldsOf(value)
  if (!isName(name) || /\p{Cc}/u.test(name)) throw refusal('imageName')
  if (!isImageMime(mime)) throw refusal('imageMime')
  if (!isImageSide(width) || !isImageSide(height)) throw refusal('imageDimensions')
  return { name, mime, width, height }
}

/** Whether the leading bytes are the signature of the type. */
export function imageBytesMatch(bytes: Uint8Array, mime: string): boolean {
  if (mime === 'image/png') return ascii(bytes, 0, '\x89PNG')
  if (mime === 'image/jpeg') return ascii(bytes, 0, '\xff\xd8\xff')
  if (mime === 'image/gif') return ascii(bytes, 0, 'GIF8')
  return mime === 'image/webp' && ascii(bytes, 0, 'RIFF') && ascii(bytes, 8, 'WEBP')
}

/** Reads the server's row for the picture `expected`. The server sends no tags. */
export function readImage(raw: unknown, expected: string): Image {
  const { id, workspaceId, storageAttempt, name, mime, width, height, bytes } = fieldsOf(raw)
  const { createdAt, updatedAt, deletedAt } = fieldsOf(raw)
  const named = id === expected && isImageId(workspaceId) && isImageId(storageAttempt) && isName(name)
  const sized = isImageSide(width) && isImageSide(height) && fitsVariant(bytes, 'original')
  const dated = isInstant(createdAt) && isInstant(updatedAt) && (deletedAt === null || isInstant(deletedAt))
  if (!named || !isImageMime(mime) || !sized || !dated) throw refusal('imageServerRow')
  const stamps = { createdAt, updatedAt, deletedAt }
  return { id, workspaceId, storageAttempt, name, mime, width, height, bytes, ...stamps, tagIds: [] }
}

/** The message key for a size that is too large to decode, or null. */
export function sizeProblem({ width, height }: { width: number; height: number }) {
  if (!isImageSide(width) || !isImageSide(height)) return 'images.dimensions'
  return width * height > IMAGE_MAX_PIXELS ? 'images.pixels' : null
}

/** Ids of pictures and vesks become parts of paths, so only lower-case UUIDs pass. */
export const isImageId = (value: unknown): value is string => isUuid(value) && value === value.toLowerCase()

export const isImageMime = (value: unknown): value is ImageMime => TYPES.includes(value as ImageMime)

const isImageSide = (value: unknown): value is number => isCountUpTo(value, MAX_SIDE)

export const fitsVariant = (length: unknown, variant: ImageVariant): length is number =>
  isCountUpTo(length, IMAGE_BYTE_LIMITS[variant])

/** The two copies are always WebP. */
export const variantMime = (original: ImageMime, variant: ImageVariant): ImageMime =>
  variant === 'original' ? original : 'image/webp'

/** The size of a picture in the account's storage. */
export const storedBytes = (image: PreparedImage): number =>
  image.original.length + image.display.length + image.thumb.length

const isCountUpTo = (value: unknown, limit: number) =>
  typeof value === 'number' && Number.isInteger(value) && value >= 1 && value <= limit

const isName = (value: unknown): value is string =>
  isText(value) &&
  isCountUpTo(value.length, IMAGE_NAME_LENGTH) &&
  ![...value].some(character => character < ' ' || '\x7f/\\'.includes(character))

function isPlainWith(value: unknown, keys: string[]): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false
  const plain = [Object.prototype, null].includes(Object.getPrototypeOf(value))
  return plain && Object.keys(value).length === keys.length && keys.every(key => Object.hasOwn(value, key))
}
