import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'

/** Synchronous in both processes, since bodies are decoded while windows render. */
export const sha256Hex = (text: string): string => bytesToHex(sha256(utf8ToBytes(text)))

/** 32-bit FNV-1a in base 36: a short name for a text, not a cryptographic hash. */
export function shortHash(text: string): string {
  const bytes = utf8ToBytes(text)
  let hash = 2166136261 | 0
  // By index, which takes a third of the time of an iterator.
  for (let at = 0; at < bytes.length; at++) hash = Math.imul(hash ^ bytes[at]!, 16777619)
  return (hash >>> 0).toString(36)
}

export const utf8Length = (text: string): number => utf8ToBytes(text).length

export const jsonBytes = (value: unknown): number => utf8Length(JSON.stringify(value))
