import { refusal } from '#shared/language/refusal.ts'
import { type BodyDocument, canonicalDoc, isEmptyDoc, storedDoc, withoutIds } from './document.ts'
import { sha256Hex, utf8Length } from './hash.ts'
import { InlineReader } from './inline-reader.ts'
import { markdownToDoc } from './markdown-reader.ts'
import { docToMarkdown } from './markdown-writer.ts'

/** The two stored columns of a body: its markdown copy, and the envelope with the document itself. */
export interface BodyPair {
  readonly body: string | null
  readonly bodyDoc: string | null
}

const emptyBody: BodyPair = { body: null, bodyDoc: null }

export const BODY_DOC_VERSION = 1

/** The JSON in `bodyDoc`, with its keys in this order. */
export interface BodyEnvelope {
  v: typeof BODY_DOC_VERSION
  doc: BodyDocument
  /** The hash of the markdown copy that belongs to the document. */
  bodyHash: string
}
export const BODY_DOC_MAX_BYTES = 512 * 1024

/** Converts a document to its stored pair; the only way to write a body. */
export function encodeBody(value: unknown): BodyPair {
  const doc = storedDoc(canonicalDoc(value))
  if (isEmptyDoc(doc)) return emptyBody

  const docJson = JSON.stringify(doc)
  const hasEnvelope = fitsEnvelope(docJson)
  const body = docToMarkdown(doc, new InlineReader({ hasEnvelope }))
  if (hasEnvelope) return { body, bodyDoc: envelope(docJson, sha256Hex(body)) }

  // Too large for an envelope. The copy is enough if it loses nothing.
  if (withoutIds(storedDoc(markdownToDoc(body))) === withoutIds(doc)) return { body, bodyDoc: null }
  throw refusal('bodyTooLong')
}

export const fitsEnvelope = (docJson: string): boolean =>
  utf8Length(envelope(docJson, sha256Hex(''))) <= BODY_DOC_MAX_BYTES

const envelope = (docJson: string, bodyHash: string) =>
  `{"v":${BODY_DOC_VERSION},"doc":${docJson},"bodyHash":"${bodyHash}"}`
