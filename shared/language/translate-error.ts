import { ko } from './ko.ts'
import { resolveLocale, uiLocale } from './locale.ts'
import type { RefusalName } from './refusal.ts'
import { translate } from './translate.ts'

/**
 * The text that a reader of `language` sees for the Korean sentence with which a service refused.
 * Korean readers get the message as it came, and so does everyone for a sentence we don't know.
 */
export function translateError(message: string, language: unknown = uiLocale()): string {
  const locale = resolveLocale(language)
  if (locale === 'ko') return message
  const sentence = message.replace(/^Error: /, '')

  const full = storageFull.exec(sentence)
  if (full) {
    const [, required, available] = full
    return translate(locale, 'images.quota', { required: `${required}MiB`, available: `${available}MiB` })
  }
  const paused = uploadsPaused.exec(sentence)
  if (paused) return translate(locale, 'images.rateLimited', { time: paused[1] ?? '' })

  const key = refusals.get(sentence)
  return key ? translate(locale, key) : message
}

// The two sentences of the picture server that carry figures of their own.
const storageFull = /^이미지 저장 공간이 부족해요\. 필요한 공간 ([\d.]+)MiB, 남은 공간 ([\d.]+)MiB$/
const uploadsPaused = /^잠시 올리기를 멈췄어요\. (.+) 뒤 다시 시도해 주세요$/

const refusals = new Map<string, `errors.${RefusalName}`>(
  Object.entries(ko).flatMap(([key, sentence]) => (isRefusalKey(key) ? [[sentence, key]] : [])),
)

function isRefusalKey(key: string): key is `errors.${RefusalName}` {
  return key.startsWith('errors.')
}
