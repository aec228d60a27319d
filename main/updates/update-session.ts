import { closeSync, fsyncSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs'

/** The session that runs on across the restart of an update. */
export interface UpdateMarker {
  /** The window storage of the profile that ran it. */
  profile: string
  sessionId: string
  /** The version being installed. */
  version: string
}

export function rememberUpdateSession(file: string, { profile, sessionId, version }: UpdateMarker): void {
  // A file already there could be open to others.
  rmSync(file, { force: true })
  const handle = openSync(file, 'wx', 0o600)
  try {
    writeFileSync(handle, JSON.stringify({ profile, sessionId, version }))
    fsyncSync(handle)
  } finally {
    closeSync(handle)
  }
}

/** Reads and removes the marker; answers the session to continue, if it was left for this profile and version. */
export function takeUpdateSession(file: string, profile: string, version: string): string | undefined {
  try {
    const text = readFileSync(file, 'utf8')
    rmSync(file)
    const marker: Partial<UpdateMarker> = JSON.parse(text)
    const fits = profile !== '' && marker.profile === profile && marker.version === version
    return fits && typeof marker.sessionId === 'string' && marker.sessionId ? marker.sessionId : undefined
  } catch {
    return undefined
  }
}
