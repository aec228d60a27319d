import { refusal } from '#shared/language/refusal.ts'

// Keys that give the cards of a board their order. Every device derives the order from the same rows, so the
// alphabet and the arithmetic are part of the stored format.

const DIGITS = '0123456789abcdefghijklmnopqrstuvwxyz'
/** A key written without any 0 leaves space on both of its sides. */
const SPREAD = DIGITS.slice(1)

export const MAX_POSITION = 64

export const validPosition = (key: unknown): key is string =>
  typeof key === 'string' && /^[0-9a-z]{0,63}[1-9a-z]$/.test(key)

export const compareCode = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

/**
 * A key strictly between two others, null standing for an open end. It can be longer than `MAX_POSITION`, in
 * which case the caller spreads the whole board.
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
    // One digit apart: whatever follows the lower one stays below the bound.
    if (low !== high) bound = null
  }
}

/** `n` increasing keys of one length, evenly apart. */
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
