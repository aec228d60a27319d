import { EventEmitter } from 'node:events'
import { type BrowserWindow, ipcMain, type WebContents } from 'electron'

/** A fake window for requests and leave rounds: what is sent to its page is stored in `heard`. */
export class TestWindow extends EventEmitter {
  readonly heard: [channel: string, ...args: unknown[]][] = []
  readonly page = Object.assign(new EventEmitter(), {
    mainFrame: {},
    isDestroyed: () => false,
    send: (...event: [string, ...unknown[]]) => {
      this.heard.push(event)
      this.page.emit('sent', ...event)
    },
  })
  readonly webContents = this.page as unknown as WebContents
  readonly asWindow = this as unknown as BrowserWindow

  isDestroyed = () => false

  /** Invokes a channel as the window's page does. */
  ask(channel: string, ...args: unknown[]): Promise<unknown> {
    return this.askFrom(this.page.mainFrame, channel, ...args)
  }

  askFrom(senderFrame: object, channel: string, ...args: unknown[]): Promise<unknown> {
    const { answer } = ipcMain as unknown as {
      answer(channel: string, event: object, args: unknown[]): Promise<unknown>
    }
    return answer.call(ipcMain, channel, { sender: this.page, senderFrame }, args)
  }

  /** The tables named in `data:changed` events since the last call. */
  heardTables(): string[][] {
    const notices = this.heard.filter(([channel]) => channel === 'data:changed')
    this.heard.length = 0
    return notices.map(([, change]) => (change as { tables: string[] }).tables)
  }
}
