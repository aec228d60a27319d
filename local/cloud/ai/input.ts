import { Refused } from '../http.ts'

/** The refusal of a malformed request. */
export const malformed = (error = 'AI 요청을 확인하세요') => new Refused(400, { error })

export function check(condition: unknown): asserts condition {
  if (!condition) throw malformed()
}

/** The fields of an object that has all of `required`, and nothing else but `optional`. */
export function members(
  value: unknown,
  required: string[],
  optional: string[] = [],
): Record<string, unknown> {
  check(value && typeof value === 'object' && !Array.isArray(value))
  const keys = Object.keys(value)
  check(required.every(key => keys.includes(key)))
  check(keys.every(key => required.includes(key) || optional.includes(key)))
  return { ...value }
}

export function text(value: unknown, max: number): string {
  check(typeof value === 'string' && value.length <= max)
  return value
}

export function filledText(value: unknown, max: number): string {
  check(text(value, max).trim())
  return text(value, max)
}

export function list(value: unknown, max: number): unknown[] {
  check(Array.isArray(value) && value.length >= 1 && value.length <= max)
  return value
}

export function uuid(value: unknown): string {
  check(typeof value === 'string' && /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(value))
  return value
}
