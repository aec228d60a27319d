import { unfilled } from '#main/unfilled.ts'

export interface BrowserProfile {
  /** The name of the profile's folder, by which the browser's own switch names it. */
  dir: string
  name: string
}

/** The profiles that a browser has on this device; none when they can't be read. */
export function readProfiles(target: string): BrowserProfile[] {
  return unfilled(target)
}
