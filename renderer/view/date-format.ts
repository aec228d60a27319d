import { uiLocale } from '#shared/language/locale.ts'

/** A formatter in the window's language. Its `Intl` object is cached, since creating one for each row is slow. */
export function dateFormat(options: Intl.DateTimeFormatOptions): (at: Date) => string {
  const formats = new Map<string, Intl.DateTimeFormat>()
  return at => {
    const locale = uiLocale()
    const format = formats.get(locale) ?? new Intl.DateTimeFormat(locale, options)
    formats.set(locale, format)
    return format.format(at)
  }
}
