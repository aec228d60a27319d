import { EventEmitter } from 'node:events'
import type { Args } from './events.ts'
import type { WebContents, WebFrameMain } from './web-contents.ts'

export interface IpcMainEvent {
  sender: WebContents
  senderFrame: WebFrameMain | null
  reply(channel: string, ...args: Args): void
}
export type IpcMainInvokeEvent = Omit<IpcMainEvent, 'reply'>
type Handler = (event: IpcMainInvokeEvent, ...args: Args) => unknown

export class IpcMain extends EventEmitter {
  readonly #handlers = new Map<string, Handler>()

  handle(channel: string, handler: Handler): void {
    if (this.#handlers.has(channel)) {
      throw new Error(`Attempted to register a second handler for '${channel}'`)
    }
    this.#handlers.set(channel, handler)
  }

  removeHandler(channel: string): void {
    this.#handlers.delete(channel)
  }

  /** Not part of Electron: a page's request, or a unit test's. */
  async answer(channel: string, event: IpcMainInvokeEvent, args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel)
    if (!handler) throw new Error(`No handler registered for '${channel}'`)
    return handler(event, ...args)
  }
}

export const ipcMain = new IpcMain()
