import { safeHref } from '../body/link-address.ts'

/** The web addresses in an event's notes, each once. */
export function noteLinks(notes: string): string[] {
  const found = (notes.match(/https?:\/\/[^\s<>"]+/gi) ?? []).map(withoutPunctuation)
  return [...new Set(found)].filter(address => safeHref(address))
}

/** Removes punctuation after the address, and a closing bracket that was opened before it. */
function withoutPunctuation(address: string): string {
  const trimmed = address.replace(/[.,;:!?'”’。」]+$/, '')
  const opened = trimmed.split('(').length
  return trimmed.endsWith(')') && trimmed.split(')').length > opened
    ? withoutPunctuation(trimmed.slice(0, -1))
    : trimmed
}
