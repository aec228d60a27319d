import { access } from 'node:fs/promises'

/** A path that takes longer is on an unreachable drive. */
const TIME_LIMIT_MS = 2000

/** `\\server\share`: looking it up would send the user's login response to whatever server the path names. */
export const isNetworkPath = (path: string): boolean => /^[\\/]{2}/.test(path)

export interface PathLookupDeps {
  /** Called when an answer differs from the last one. */
  changed(): void
  exists?(path: string): Promise<boolean>
}

/**
 * Whether the paths that other devices wrote exist on this one. The disk is asked in the background and the
 * last answer is used meanwhile, since an unreachable network drive would delay every read of the vesks.
 */
export class PathLookup {
  private readonly deps: Required<PathLookupDeps>
  private readonly known = new Map<string, boolean>()
  private readonly asked = new Map<string, Promise<void>>()
  /** The drives that didn't answer in time. Each further question would block another thread of the pool. */
  private readonly silent = new Set<string>()

  constructor({ exists = isThere, ...deps }: PathLookupDeps) {
    this.deps = { exists, ...deps }
  }

  readonly has = (path: string): boolean => {
    // The user finds out when opening it.
    if (isNetworkPath(path)) return true
    void this.ask(path)
    return this.known.get(path) ?? false
  }

  /** The same from a fresh answer, if one comes in time. */
  readonly find = async (path: string): Promise<boolean> => {
    if (isNetworkPath(path)) return true
    await this.ask(path)
    return this.known.get(path) ?? false
  }

  /** Ends with the answer, or once the drive counts as silent. */
  private async ask(path: string): Promise<void> {
    const drive = driveOf(path)
    if (this.silent.has(drive)) return
    const asked = this.asked.get(path) ?? this.look(path, drive)
    this.asked.set(path, asked)
    await asked
  }

  private look(path: string, drive: string): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>()
    // The last answer is kept. If a time-out changed it, a slow drive would change it at each read, and each
    // change causes another read.
    const limit = setTimeout(() => {
      this.silent.add(drive)
      resolve()
    }, TIME_LIMIT_MS)
    void this.deps.exists(path).then(found => {
      clearTimeout(limit)
      this.asked.delete(path)
      this.silent.delete(drive)
      this.note(path, found)
      resolve()
    })
    return promise
  }

  private note(path: string, found: boolean): void {
    const before = this.known.get(path) ?? false
    this.known.set(path, found)
    if (found !== before) this.deps.changed()
  }
}

const isThere = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  )

const driveOf = (path: string): string => /^(?:[a-z]:|\/Volumes\/[^/]+)/i.exec(path)?.[0] ?? ''
