import { refusal } from '#shared/language/refusal.ts'
import type { BackgroundGeneration, BackgroundPrompt } from '../records/ai.ts'
import { fieldsOf, hasKeys, isFilledUpTo, isTextUpTo, isUuid } from '../records/reading.ts'
import { isCredits } from './usage.ts'

export const PROMPT_LENGTHS = { purpose: 200, time: 100, mood: 600 }
export const MAX_IMAGE_LENGTH = 8 * 1024 * 1024

/** The description as it is sent: the four fields of the form, trimmed. */
export function readBackgroundPrompt(value: unknown): BackgroundPrompt {
  const { purpose, time, style, mood } = fieldsOf(value)
  const readable =
    hasKeys(value, ['purpose', 'time', 'style', 'mood']) &&
    isFilledUpTo(purpose, PROMPT_LENGTHS.purpose) &&
    isFilledUpTo(time, PROMPT_LENGTHS.time) &&
    (style === 'photo' || style === 'illustration') &&
    isTextUpTo(mood, PROMPT_LENGTHS.mood)
  if (!readable) throw refusal('backgroundWishes')
  return { purpose: purpose.trim(), time: time.trim(), style, mood: mood.trim() }
}

export function readGeneration(value: unknown): BackgroundGeneration {
  const { id, state, cost, image, error } = fieldsOf(value)
  const readable =
    isUuid(id) &&
    (state === 'pending' || state === 'succeeded' || state === 'failed') &&
    isCredits(cost) &&
    cost >= 1 &&
    (image === null || (state === 'succeeded' && isJpegUrl(image))) &&
    (error === null || isTextUpTo(error, 300))
  if (!readable) throw refusal('backgroundAnswer')
  return { id, state, cost, image, error }
}

export const isJpegUrl = (value: unknown): value is string =>
  isTextUpTo(value, MAX_IMAGE_LENGTH) && /^data:image\/jpeg;base64,[A-Za-z0-9+/]+={0,2}$/.test(value)
