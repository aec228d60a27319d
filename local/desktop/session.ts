import { createHash } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { startChromium } from './chromium.ts'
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

/** A storage partition: an origin of its own, so that one Chromium keeps the partitions apart. */
export class Session extends EventEmitter {
  readonly origin: string
  permissionHandler: PermissionHandler | null = null
  permissionCheck: PermissionCheck | null = null
  #emptied: Promise<void> | undefined
  readonly #persistent: boolean

  constructor(partition: string) {
    super()
    const name = partition && `p${createHash('sha256').update(partition).digest('hex').slice(0, 16)}.`
    this.origin = `http://${name}orvanel.localhost`
    this.#persistent = partition === '' || partition.startsWith('persist:')
  }

  setPermissionRequestHandler(handler: PermissionHandler | null): void {
    this.permissionHandler = handler
  }

  setPermissionCheckHandler(handler: PermissionCheck | null): void {
    this.permissionCheck = handler
  }

  async clearStorageData(_options?: { storages?: string[] }): Promise<void> {
    const { context, desk } = await startChromium()
    const cdp = await context.newCDPSession(desk)
    await cdp.send('Storage.clearDataForOrigin', { origin: this.origin, storageTypes: 'all' })
    await cdp.detach()
  }

  /** Pages come from the app's own folder and are never cached. */
  async clearCache(): Promise<void> {}

  /** Not part of Electron: a partition kept in memory only starts empty. */
  prepare(): Promise<void> {
    if (!this.#persistent) this.#emptied ??= this.clearStorageData()
    return this.#emptied ?? Promise.resolve()
  }
}

const sessions = new Map<string, Session>()

export const session = {
  fromPartition(partition: string): Session {
    const found = sessions.get(partition) ?? new Session(partition)
    sessions.set(partition, found)
    return found
  },
  get defaultSession(): Session {
    return session.fromPartition('')
  },
}
