import { en } from './en.ts'
import { fill, type Params } from './fill.ts'
import { ko } from './ko.ts'
import { resolveLocale, uiLocale } from './locale.ts'

/**
 * The text that a reader of `language` sees for the Korean sentence with which a service refused.
 * Korean readers get the message as it came, and so does everyone for a sentence we don't know.
 */
export function translateError(message: string, language: unknown = uiLocale()): string {
  if (resolveLocale(language) === 'ko') return message
  const sentence = message.replace(/^Error: /, '')
  return refusals.get(sentence) ?? withValues(sentence) ?? message
}

/** A sentence with values in it. A value may be a refusal, too, such as the reason for a failed step. */
function withValues(sentence: string): string | undefined {
  for (const { pattern, english } of patterns) {
    const values: Params | undefined = pattern.exec(sentence)?.groups
    if (!values) continue
    return fill(
      english,
      Object.fromEntries(
        Object.entries(values).map(([name, value]) => [name, translateError(String(value), 'en')]),
      ),
    )
  }
  return undefined
}

const refusals = new Map<string, string>()
const patterns: { pattern: RegExp; english: string }[] = []

for (const key of Object.keys(ko) as (keyof typeof ko)[]) {
  if (!isRefusalKey(key)) continue
  const english: string = en[key]
  if (/\{\w+\}/.test(ko[key])) patterns.push({ pattern: patternOf(ko[key]), english })
  else refusals.set(ko[key], english)
}

/** Matches a text with any values in the place of its placeholders. */
function patternOf(text: string): RegExp {
  const parts = text
    .split(/\{(\w+)\}/)
    .map((part, index) => (index % 2 ? `(?<${part}>.+)` : RegExp.escape(part)))
  return new RegExp(`^${parts.join('')}$`, 's')
}

/** All under `errors.`, but for the reason why uploads are paused. */
function isRefusalKey(
  key: string,
): key is Extract<keyof typeof ko, `errors.${string}`> | 'images.rateLimited' {
  return key.startsWith('errors.') || key === 'images.rateLimited'
}
