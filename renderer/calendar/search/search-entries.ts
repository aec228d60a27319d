import { deviceZone } from '#shared/dates/wall-clock.ts'
import type { CalendarEntry } from '#shared/records/calendar.ts'
import { holdsWords, searchWords } from '#shared/search-words.ts'
import { dayStartMs, instantsOf, overlaps } from '../entries/entry.ts'

/** The entries in a range of days that have every word in title, notes or location, earliest first. */
export function searchEntries(
  entries: readonly CalendarEntry[],
  query: string,
  first?: string,
  end?: string,
  zone = deviceZone(),
): CalendarEntry[] {
  const startOf = (day: string) => dayStartMs(day, zone)
  const timesOf = (entry: CalendarEntry) =>
    entry.allDay ? { start: startOf(entry.start), end: startOf(entry.end) } : instantsOf(entry)

  const from = first ? startOf(first) : Number.NEGATIVE_INFINITY
  const to = end ? startOf(end) : Number.POSITIVE_INFINITY
  const words = searchWords(query)
  return entries
    .filter(entry => holdsWords(`${entry.title}\n${entry.description}\n${entry.location}`, words))
    .filter(entry => overlaps(timesOf(entry), from, to))
    .sort((a, b) => timesOf(a).start - timesOf(b).start || a.title.localeCompare(b.title))
}

/** Splits a text into pieces. Those that match a word of the query are `marked`. */
export function highlightText(text: string, query: string): { text: string; marked: boolean }[] {
  const words = query.split(/\s+/).filter(Boolean)
  if (words.length === 0) return [{ text, marked: false }]
  const literal = words.map(word => word.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'))
  return text
    .split(new RegExp(`(${literal.join('|')})`, 'i'))
    .map((piece, at) => ({ text: piece, marked: at % 2 === 1 }))
    .filter(piece => piece.text)
}

const SNIPPET_LEAD = 50
const SNIPPET_LENGTH = 160

/** The part of a description around its first match; null if there is none. */
export function snippetOf(description: string, query: string): string | null {
  const text = description.replace(/\s+/g, ' ')
  const lower = text.toLocaleLowerCase()
  const found = searchWords(query)
    .map(word => lower.indexOf(word))
    .filter(position => position >= 0)
  if (found.length === 0) return null
  const start = Math.max(0, Math.min(...found) - SNIPPET_LEAD)
  const end = start + SNIPPET_LENGTH
  return `${start > 0 ? '…' : ''}${text.slice(start, end)}${text.length > end ? '…' : ''}`
}
