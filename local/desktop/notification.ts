import { EventEmitter } from 'node:events'
import type { NativeImage } from './images.ts'
import { desktop } from './outside.ts'

export interface NotificationConstructorOptions {
  title?: string
  subtitle?: string
  body?: string
  silent?: boolean
  icon?: string | NativeImage
}

/** `desktop.notifications` lists those shown; emit "click" to click on one. */
export class Notification extends EventEmitter {
  static isSupported(): boolean {
    return true
  }

  title: string
  body: string

  constructor({ title = '', body = '' }: NotificationConstructorOptions = {}) {
    super()
    this.title = title
    this.body = body
  }
  show(): void {
    desktop.notifications.push(this)
    this.emit('show', {})
  }
  close(): void {
    const at = desktop.notifications.indexOf(this)
    if (at >= 0) desktop.notifications.splice(at, 1)
    this.emit('close', {})
  }
}
