import { textWithin } from '#main/text-within.ts'
import { IMAGE_VARIANTS } from '#shared/images/image-checks.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { ImageUsage, ImageVariant, PreparedImage } from '#shared/records/image-store.ts'
import { isRecord, parseJson } from '#shared/records/reading.ts'
import { type Operation, REQUEST_MS } from './image-operations.ts'

const UPLOAD_MS = 300_000
const MAX_ANSWER_BYTES = 65_536

/** Describes an upload. The server splits the body by `sizes` and checks each part against `hashes`. */
export interface ImageManifest extends Omit<PreparedImage, ImageVariant> {
  workspaceId: string
  sizes: Record<ImageVariant, number>
  hashes: Record<ImageVariant, string>
}

export interface ServerAnswer {
  status: number
  data: Record<string, unknown>
}

/** The picture routes of the API server. A refusal is returned as an answer; only a failed request throws. */
export class ImageServer {
  readonly #origin: string | undefined

  constructor(origin: string | undefined) {
    this.#origin = origin
  }

  lookUp(operation: Operation, id: string): Promise<ServerAnswer> {
    return this.#request(operation, `/${id}`)
  }

  upload(operation: Operation, id: string, manifest: ImageManifest, image: PreparedImage) {
    const headers = {
      'content-type': 'application/octet-stream',
      'orvanel-image-manifest': Buffer.from(JSON.stringify({ id, ...manifest })).toString('base64url'),
    }
    const body = Buffer.concat(IMAGE_VARIANTS.map(variant => image[variant]))
    return this.#request(operation, '', { headers, body }, UPLOAD_MS)
  }

  purge(operation: Operation, id: string, seenDeletedAt: string): Promise<ServerAnswer> {
    const body = JSON.stringify({ entries: [{ id, seenDeletedAt }] })
    return this.#request(operation, '/purge', { headers: { 'content-type': 'application/json' }, body })
  }

  async usage(operation: Operation): Promise<ImageUsage> {
    const { status, data } = await this.#request(operation, '/usage')
    const usage = status === 200 && readUsage(data)
    if (!usage) throw refusal('imageUsage')
    return usage
  }

  async #request(operation: Operation, path: string, post?: Post, ms = REQUEST_MS): Promise<ServerAnswer> {
    operation.online()
    if (!this.#origin) throw refusal('imageServer')
    const token = await operation.accessToken()
    const response = await fetch(`${this.#origin}/v1/images${path}`, {
      method: post ? 'POST' : 'GET',
      headers: { authorization: `Bearer ${token}`, ...post?.headers },
      body: post?.body,
      redirect: 'error',
      signal: operation.within(ms),
    }).catch(connectionFailed)
    const text = await textWithin(response, MAX_ANSWER_BYTES).catch(connectionFailed)
    operation.online()
    if (text === null) throw refusal('imageResponse')
    const data = parseJson(text)
    if (!isRecord(data)) throw refusal('imageRetry')
    return { status: response.status, data }
  }
}

/** Hashes on the thread pool: tens of megabytes would block the main process, and with it all input. */
export async function manifestOf(workspaceId: string, image: PreparedImage): Promise<ImageManifest> {
  const { name, mime, width, height, original, display, thumb } = image
  const sizes = { original: original.length, display: display.length, thumb: thumb.length }
  const hashes = {
    original: await sha256(original),
    display: await sha256(display),
    thumb: await sha256(thumb),
  }
  return { workspaceId, name, mime, width, height, sizes, hashes }
}

export function readUsage({ used, reserved, quota }: Record<string, unknown>): ImageUsage | null {
  return isByteCount(used) && isByteCount(reserved) && isByteCount(quota) ? { used, reserved, quota } : null
}

interface Post {
  headers: Record<string, string>
  body: string | Buffer<ArrayBuffer>
}

const isByteCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0

const sha256 = async (bytes: Uint8Array) =>
  Buffer.from(await crypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>)).toString('hex')

/** The HTTP client's own messages ("fetch failed") don't help the user. */
function connectionFailed(): never {
  throw refusal('imageRetry')
}
