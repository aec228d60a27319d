import { deviceZone } from '#shared/dates/wall-clock.ts'
import { uiLocale } from '#shared/language/locale.ts'

/**
 * A formatter in the window's language, with 24 hours as everywhere in the app. Its `Intl` objects are cached, since
 * creating one for each row is slow. Each keeps the time zone in which it was created.
 */
export function dateFormat(options: Intl.DateTimeFormatOptions): (at: Date) => string {
  const formats = new Map<string, Intl.DateTimeFormat>()
  return at => {
    const locale = uiLocale()
    const key = `${locale} ${deviceZone()}`
    const format = formats.get(key) ?? new Intl.DateTimeFormat(locale, { hourCycle: 'h23', ...options })
    formats.set(key, format)
    return format.format(at)
  }
}
