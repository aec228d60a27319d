/** The languages of the interface, in the order in which the settings offer them. */
export const languages = [
  { code: 'ko', label: '한국어' },
  { code: 'en-US', label: 'English (United States)' },
  { code: 'en-GB', label: 'English (United Kingdom)' },
] as const

export type UiLanguage = (typeof languages)[number]['code']

export const defaultLocale: UiLanguage = 'ko'

export const languageOptions = languages.map(({ code, label }) => ({ value: code, label }))

export const isUiLanguage = (value: unknown): value is UiLanguage =>
  languages.some(({ code }) => code === value)

/** The interface language nearest to a language tag; Korean for any other value. */
export function resolveLocale(value: unknown): UiLanguage {
  if (isUiLanguage(value)) return value
  const tag = canonicalTag(value)
  if (isUiLanguage(tag)) return tag
  const language = tag?.split('-')[0]
  return languages.find(({ code }) => code.split('-')[0] === language)?.code ?? defaultLocale
}

function canonicalTag(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined
  try {
    return Intl.getCanonicalLocales(value)[0]
  } catch {
    return undefined
  }
}

let launchLocale: UiLanguage | undefined

/** Fixes the language of the main process at launch. Windows take theirs from their page. */
export function setUiLocale(value: unknown): void {
  launchLocale = resolveLocale(value)
}

/** The language this process speaks: that of its page in a window, that of the launch elsewhere. */
export function uiLocale(): UiLanguage {
  // Node has a `navigator` as well, so only `document` identifies a window.
  return here.document ? resolveLocale(here.navigator?.language) : (launchLocale ?? defaultLocale)
}

/** The language of a page for the browser. A server has none of its own, and takes the browser's. */
export const pageLocale = (acceptLanguage: string | undefined): UiLanguage =>
  launchLocale ?? resolveLocale(acceptLanguage?.split(/[,;]/, 1)[0])

const here = globalThis as { document?: object; navigator?: { language?: string } }
