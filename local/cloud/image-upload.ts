import { createHash } from 'node:crypto'
import { type Call, Refused } from './http.ts'

export interface Upload {
  id: string
  workspaceId: string
  name: string
  mime: string
  width: number
  height: number
  files: { variant: string; mime: string; bytes: Buffer }[]
  /** Equal for equal manifests, whatever the order of their keys. */
  fingerprint: string
}

const MIB = 1024 ** 2
const LIMITS = { original: 32 * MIB, display: 8 * MIB, thumb: 2 * MIB }

/** The first twelve bytes of each type, in hex. */
const SIGNATURES = new Map([
  ['image/png', /^89504e47/],
  ['image/jpeg', /^ffd8ff/],
  ['image/gif', /^47494638/],
  ['image/webp', /^52494646.{8}57454250/],
])

/** The picture in a request: its manifest, and the three files into which the manifest splits the body. */
export function readUpload(call: Call): Upload {
  const { id, workspaceId, name, mime, width, height, sizes, hashes } = manifestOf(call)
  const named = isId(id) && isId(workspaceId) && isName(name) && typeof mime === 'string'
  if (!named || !isWithin(width, 20_000) || !isWithin(height, 20_000)) throw invalid()

  let end = 0
  const files = Object.entries(LIMITS).map(([variant, limit]) => {
    const size = Object(sizes)[variant]
    if (!isWithin(size, limit)) throw invalid()
    end += size
    const bytes = call.body.subarray(end - size, end)
    const type = variant === 'original' ? mime : 'image/webp'
    const hash = sha256(bytes)
    if (hash !== Object(hashes)[variant] || !SIGNATURES.get(type)?.test(bytes.toString('hex', 0, 12))) {
      throw invalid()
    }
    return { variant, mime: type, bytes, hash }
  })
  if (end !== call.body.length) throw invalid()

  const described = { id, workspaceId, name, mime, width, height }
  return {
    ...described,
    files,
    fingerprint: sha256(JSON.stringify([described, files.map(file => file.hash)])),
  }
}

export const isId = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/.test(value)

export const invalid = () => new Refused(400, { reason: 'invalid' })

function manifestOf(call: Call): Record<string, unknown> {
  const header = String(call.headers['orvanel-image-manifest'] ?? '')
  if (!/^[\w-]+$/.test(header)) throw invalid()
  try {
    return Object(JSON.parse(Buffer.from(header, 'base64url').toString()))
  } catch {
    throw invalid()
  }
}

const isName = (value: unknown): value is string =>
  typeof value === 'string' && isWithin(value.length, 255) && !/[\p{Cc}\p{Cs}/\\]/u.test(value)

const isWithin = (value: unknown, limit: number): value is number =>
  Number.isInteger(value) && Number(value) >= 1 && Number(value) <= limit

const sha256 = (content: Buffer | string) => createHash('sha256').update(content).digest('hex')
