import { createHash } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { locale, startChromium } from './chromium.ts'
import type { WebContents } from './web-contents.ts'

type PermissionDetails = { requestingUrl?: string; isMainFrame?: boolean }
type PermissionHandler = (
  contents: WebContents,
  permission: string,
  answer: (granted: boolean) => void,
  details: PermissionDetails,
) => void
type PermissionCheck = (
  contents: WebContents | null,
  permission: string,
  origin: string,
  details: PermissionDetails,
) => boolean

/** Electron's name for each of Chromium's permissions. */
const PERMISSIONS = {
  notifications: 'notifications',
  geolocation: 'geolocation',
  camera: 'media',
  microphone: 'media',
  'clipboard-read': 'clipboard-read',
}

/** Events about partitions, for app.ts. */
export const sessionEvents = new EventEmitter()

/** A storage partition. Each has its own origin, so that one Chromium keeps their data apart. */
export class Session extends EventEmitter {
  readonly origin: string
  #permissionCheck: PermissionCheck | null = null
  #prepared: Promise<void> | undefined
  readonly #persistent: boolean
  #spellCheckerLanguages = [locale.name]

  constructor(partition: string) {
    super()
    const name = partition && `p${createHash('sha256').update(partition).digest('hex').slice(0, 16)}.`
    this.origin = `http://${name}orvanel.localhost`
    this.#persistent = partition === '' || partition.startsWith('persist:')
  }

  /** Not used: the check handler decides once, when the partition's first window opens. */
  setPermissionRequestHandler(_handler: PermissionHandler | null): void {}

  setPermissionCheckHandler(check: PermissionCheck | null): void {
    this.#permissionCheck = check
  }

  /** Only recorded: Chromium's spelling checker can't be used from here. */
  setSpellCheckerLanguages(languages: string[]): void {
    this.#spellCheckerLanguages = languages
  }
  getSpellCheckerLanguages(): string[] {
    return this.#spellCheckerLanguages
  }

  async clearStorageData(_options?: { storages?: string[] }): Promise<void> {
    const { context, desk } = await startChromium()
    const cdp = await context.newCDPSession(desk)
    await cdp.send('Storage.clearDataForOrigin', { origin: this.origin, storageTypes: 'all' })
    await cdp.detach()
  }

  /** Nothing to clear: pages are loaded from the app's own folder and never cached. */
  async clearCache(): Promise<void> {}

  /** Not part of Electron: prepares the partition before a window opens. */
  prepare(): Promise<void> {
    this.#prepared ??= this.#prepare()
    return this.#prepared
  }

  async #prepare(): Promise<void> {
    if (!this.#persistent) await this.clearStorageData() // an in-memory partition starts empty
    const { context } = await startChromium()
    const granted = Object.entries(PERMISSIONS)
      .filter(([, name]) => this.#permissionCheck?.(null, name, this.origin, { isMainFrame: true }) ?? true)
      .map(([name]) => name)
    await context.grantPermissions(granted, { origin: this.origin }) // refuses all other permissions
  }
}

const sessions = new Map<string, Session>()

export const session = {
  fromPartition(partition: string): Session {
    const known = sessions.get(partition)
    if (known) return known
    const created = new Session(partition)
    sessions.set(partition, created)
    sessionEvents.emit('created', created)
    return created
  },
  get defaultSession(): Session {
    return session.fromPartition('')
  },
}
