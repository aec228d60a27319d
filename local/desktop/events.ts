/** A cancellable event, as Electron passes it. */
export class Preventable {
  defaultPrevented = false
  preventDefault(): void {
    this.defaultPrevented = true
  }
}

// biome-ignore lint/suspicious/noExplicitAny: Electron leaves the arguments of channels and events to the app.
export type Args = any[]
