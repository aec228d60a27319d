import { EventEmitter } from 'node:events'
import { type NativeImage, nativeImage } from './images.ts'
import type { Menu } from './menu.ts'
import { desktop } from './outside.ts'
import { posedPlatform } from './pose.ts'

/** The entry in the menu bar or notification area; `desktop.trays` lists them. */
export class Tray extends EventEmitter {
  image: NativeImage
  toolTip = ''
  #title = ''
  #destroyed = false

  constructor(image: NativeImage | string, _guid?: string) {
    super()
    this.image = typeof image === 'string' ? nativeImage.createFromPath(image) : image
    desktop.trays.add(this)
  }

  setImage(image: NativeImage | string): void {
    this.image = typeof image === 'string' ? nativeImage.createFromPath(image) : image
  }
  setTitle(title: string, _options?: { fontType?: 'monospaced' | 'monospacedDigit' }): void {
    this.#title = title
  }
  getTitle(): string {
    return this.#title
  }
  setToolTip(toolTip: string): void {
    this.toolTip = toolTip
  }
  setIgnoreDoubleClickEvents(_ignore: boolean): void {}
  popUpContextMenu(menu: Menu): void {
    menu.popup()
  }
  getBounds(): { x: number; y: number; width: number; height: number } {
    return { x: 0, y: 0, width: 24, height: 24 }
  }
  /** Emits the events of a click. On macOS, a window that only `click` brings forward gets no Hangul input. */
  press(): void {
    if (posedPlatform === 'darwin') this.emit('mouse-down', {})
    this.emit('click', {})
  }
  destroy(): void {
    this.#destroyed = true
    desktop.trays.delete(this)
  }
  isDestroyed(): boolean {
    return this.#destroyed
  }
}
