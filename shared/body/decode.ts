import { type BodyDocument, canonicalDoc, docKey, storedDoc } from './document.ts'
import { BODY_DOC_VERSION, type BodyEnvelope, type BodyPair, encodeBody } from './envelope.ts'
import { sha256Hex } from './hash.ts'
import { markdownToDoc } from './markdown-reader.ts'
import { reconcileDoc } from './reconcile.ts'

/** A decoded body. It is cached and shared, so nobody may change it. */
export interface DecodedBody {
  readonly doc: BodyDocument
  readonly key: string
  readonly state: BodyState
}

/**
 * - `doc`: the envelope's document, whose copy is unchanged.
 * - `legacy`: only a copy.
 * - `reconciled`, `lossy`: the copy was edited elsewhere and merged into the document; `lossy` when a changed
 *   block had formatting that copies can't carry.
 * - `newer`, `damaged`: an envelope this version can't read; the copy is shown and nothing may be written.
 */
export type BodyState = 'legacy' | 'damaged' | 'newer' | 'doc' | 'reconciled' | 'lossy'

/** The columns of a row that hold its body. */
export type BodyRow = { readonly [column in keyof BodyPair]?: string | null }

const CACHE_LIMIT = 300
const CACHE_CHARS = 4_000_000

/** The least recently used entry is first. */
const cache = new Map<string, DecodedBody>()
let cachedChars = 0

/** Reads a stored body; the same pair gives the same object while it is cached. Never fails. */
export function decodeBody(row: BodyRow): DecodedBody {
  const key = `${row.bodyDoc ?? ''}\0${row.body ?? ''}`
  const cached = cache.get(key)
  if (cached) {
    cache.delete(key)
    cache.set(key, cached)
    return cached
  }

  const decoded = decide(row.body, row.bodyDoc)
  cache.set(key, decoded)
  cachedChars += key.length
  for (const oldest of cache.keys()) {
    if (cache.size <= CACHE_LIMIT && (cachedChars <= CACHE_CHARS || cache.size === 1)) break
    cache.delete(oldest)
    cachedChars -= oldest.length
  }
  return decoded
}

export function decide(body: string | null | undefined, bodyDoc: string | null | undefined): DecodedBody {
  const copy = body ?? ''
  const fromCopy = (state: BodyState) => decoded(storedDoc(markdownToDoc(copy)), state)
  if (!bodyDoc) return fromCopy('legacy')

  const envelope = readEnvelope(bodyDoc)
  if (typeof envelope === 'string') return fromCopy(envelope)
  if (sha256Hex(copy) === envelope.bodyHash) return decoded(envelope.doc, 'doc')

  const { doc, lossy } = reconcileDoc(envelope.doc, copy)
  return decoded(doc, lossy ? 'lossy' : 'reconciled')
}

export const bodyEditable = (state: BodyState): boolean => state !== 'newer' && state !== 'damaged'

/** The pair to store for a body that was restored from a conflict or extracted from a note. */
export function revivedBody(body: string | null, bodyDoc: string | null): BodyPair {
  const copy = body?.trimEnd() || null
  const { doc, state } = decodeBody({ body: copy, bodyDoc })
  return bodyEditable(state) ? encodeBody(doc) : { body: copy, bodyDoc }
}

/** The document inside an envelope, without its copy; null when it can't be read. */
export function envelopeDoc(bodyDoc: string): BodyDocument | null {
  const value = parseJson(bodyDoc)
  return value?.v === BODY_DOC_VERSION ? readDoc(value.doc) : null
}

const decoded = (doc: BodyDocument, state: BodyState): DecodedBody => ({ doc, key: docKey(doc), state })

function readEnvelope(text: string): BodyEnvelope | 'damaged' | 'newer' {
  const { v, doc: value, bodyHash } = parseJson(text) ?? {}
  if (!Number.isInteger(v)) return 'damaged'
  if ((v as number) > BODY_DOC_VERSION) return 'newer'
  if (v !== BODY_DOC_VERSION || typeof bodyHash !== 'string') return 'damaged'
  const doc = readDoc(value)
  return doc ? { v, doc, bodyHash } : 'damaged'
}

function readDoc(value: unknown): BodyDocument | null {
  try {
    return storedDoc(canonicalDoc(value))
  } catch {
    return null
  }
}

function parseJson(text: string): { readonly [name: string]: unknown } | null {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}
