import { access } from 'node:fs/promises'

/** A path that takes longer is on a drive that is out of reach. */
const TIME_LIMIT_MS = 2000

/** `\\server\share`: Windows would hand the user's login response to whatever server such a path names. */
export const isNetworkPath = (path: string): boolean => /^[\\/]{2}/.test(path)

export interface PathLookupDeps {
  /** Called when an answer differs from the last one. */
  changed(): void
  exists?(path: string): Promise<boolean>
}

/**
 * Whether the paths that other devices wrote exist on this one. The disk is asked in the background and the last answer
 * counts meanwhile, since a mapped drive that is out of reach would hold up every read of the vesks.
 */
export class PathLookup {
  private readonly deps: Required<PathLookupDeps>
  private readonly known = new Map<string, boolean>()
  private readonly asked = new Set<string>()
  /** The drives of which no answer came in time. Each further question would block another thread of the pool. */
  private readonly silent = new Set<string>()

  constructor({ exists = isThere, ...deps }: PathLookupDeps) {
    this.deps = { exists, ...deps }
  }

  readonly has = (path: string): boolean => {
    // Whether it is there shows when the user opens it.
    if (isNetworkPath(path)) return true
    void this.ask(path)
    return this.known.get(path) ?? false
  }

  private async ask(path: string): Promise<void> {
    const drive = driveOf(path)
    if (this.asked.has(path) || this.silent.has(drive)) return
    this.asked.add(path)
    // The last answer stays: with another one, a drive that is merely slow would change it at each read, for ever.
    const limit = setTimeout(() => this.silent.add(drive), TIME_LIMIT_MS)
    const found = await this.deps.exists(path)
    clearTimeout(limit)
    this.asked.delete(path)
    this.silent.delete(drive)
    this.note(path, found)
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
