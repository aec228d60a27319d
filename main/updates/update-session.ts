import { closeSync, fsyncSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs'

/** The session that continues after the restart for an update. */
export interface UpdateMarker {
  /** The session partition of the profile in which it ran. */
  profile: string
  sessionId: string
  /** The version being installed. */
  version: string
}

export function rememberUpdateSession(file: string, { profile, sessionId, version }: UpdateMarker): void {
  // An existing file might be readable by others.
  rmSync(file, { force: true })
  const handle = openSync(file, 'wx', 0o600)
  try {
    writeFileSync(handle, JSON.stringify({ profile, sessionId, version }))
    fsyncSync(handle)
  } finally {
    closeSync(handle)
  }
}

/** Reads and deletes the marker; answers the session to continue, if the marker is for this profile and version. */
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
