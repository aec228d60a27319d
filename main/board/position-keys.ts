import { refusal } from '#shared/language/refusal.ts'

// Sort keys for the cards of a board. Every device derives the order from the same rows, so the alphabet and
// the arithmetic are part of the stored format.

const DIGITS = '0123456789abcdefghijklmnopqrstuvwxyz'
/** A key without any 0 leaves room for others on both sides. */
const SPREAD = DIGITS.slice(1)

export const MAX_POSITION = 64

export const validPosition = (key: unknown): key is string =>
  typeof key === 'string' && /^[0-9a-z]{0,63}[1-9a-z]$/.test(key)

export const compareCode = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

/**
 * A key strictly between two others; null means no limit on that side. If it is longer than `MAX_POSITION`,
 * the caller gives the whole board new keys.
 */
export function positionBetween(a: string | null, b: string | null): string {
  if ((a !== null && !validPosition(a)) || (b !== null && !validPosition(b)) || (a && b && a >= b)) {
    throw refusal('cardPositionInvalid')
  }
  let prefix = ''
  let bound = b
  for (let i = 0; ; i++) {
    const low = a && i < a.length ? DIGITS.indexOf(a[i]!) : 0
    const high = bound && i < bound.length ? DIGITS.indexOf(bound[i]!) : DIGITS.length
    const middle = Math.floor((low + high) / 2)
    if (middle > low) return prefix + DIGITS[middle]
    prefix += DIGITS[low]
    // The bounds differ in this digit: any further digits stay below the upper one.
    if (low !== high) bound = null
  }
}

/** `n` ascending keys of one length, evenly spaced. */
export function spreadPositions(n: number): string[] {
  if (!Number.isSafeInteger(n) || n < 0) throw refusal('cardCountInvalid')
  const base = SPREAD.length
  let width = 2
  while (base ** width < n + 1) width++
  return Array.from({ length: n }, (_, k) => {
    let value = Math.floor(((k + 1) * base ** width) / (n + 1))
    let key = ''
    for (let i = 0; i < width; i++) {
      key = SPREAD[value % base] + key
      value = Math.floor(value / base)
    }
    return key
  })
}
