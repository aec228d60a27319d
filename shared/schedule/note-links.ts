import { findAddresses } from '../body/find-addresses.ts'

/** The complete web addresses in an event's notes, each once. */
export function noteLinks(notes: string): string[] {
  const complete = findAddresses(notes).filter(({ text, href }) => text === href)
  return [...new Set(complete.map(({ href }) => href))]
}
