// Small checks that the readers of stored and received records share.

/** The parsed value, or undefined for text that isn't JSON. */
export function parseJson(text: string | null): unknown {
  try {
    return text === null ? undefined : JSON.parse(text)
  } catch {
    return undefined
  }
}

/** The fields of an object; none for any other value. */
export const fieldsOf = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const isText = (value: unknown): value is string => typeof value === 'string'

/** In either letter case. */
export const isUuid = (value: unknown): value is string =>
  isText(value) && /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(value)

/** In any form that reads as a time. */
export const isInstant = (value: unknown): value is string =>
  isText(value) && !Number.isNaN(Date.parse(value))

/** In the one form in which instants are written, so that they compare as text. */
export const isCanonicalInstant = (value: unknown): value is string =>
  isInstant(value) && new Date(value).toISOString() === value

/** Whether a value is an object with all of `required`, and nothing else but `optional`. */
export function hasKeys(
  value: unknown,
  required: readonly string[],
  optional: readonly string[] = [],
): value is Record<string, unknown> {
  if (!isRecord(value)) return false
  const keys = Object.keys(value)
  return (
    required.every(key => keys.includes(key)) &&
    keys.every(key => required.includes(key) || optional.includes(key))
  )
}

export const isTextUpTo = (value: unknown, length: number): value is string =>
  isText(value) && value.length <= length

/** The same for a text that isn't blank. */
export const isFilledUpTo = (value: unknown, length: number): value is string =>
  isTextUpTo(value, length) && value.trim() !== ''

/** An instant in the form that this app writes; the server's has six decimals. Any other text stays as it is. */
export const canonicalInstant = (text: string): string =>
  // Lists have thousands of instants, nearly all of them in this form.
  /^.{23}Z$/.test(text) || !isInstant(text) ? text : new Date(text).toISOString()
