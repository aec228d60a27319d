// Time in stories: the device's clock, timer displays and notifications.
import type { App } from './app.ts'

/** Freezes the clock in the main process and the open windows, while timers keep running; null unfreezes it. */
export async function setClock(app: App, now: number | null): Promise<void> {
  await app.run((_, [hold, now]) => new Function(`return ${hold}`)()(now), [String(holdClock), now] as const)
  for (const window of [...app.windows(), ...app.windows('floating')]) await window.evaluate(holdClock, now)
}

function holdClock(now: number | null): void {
  const Real: DateConstructor = Reflect.get(globalThis, 'RealDate') ?? Date
  const Held = new Proxy(Real, {
    construct: (_, given) => Reflect.construct(Real, given.length > 0 ? given : [now]),
    get: (_, name) => (name === 'now' ? () => now : Reflect.get(Real, name)),
  })
  Object.assign(globalThis, { RealDate: Real, Date: now === null ? Real : Held })
}

/** The system notifications shown so far. */
export const bells = (app: App): Promise<string[]> =>
  app.run(({ desktop }) => desktop.notifications.map(({ title }) => title))

/** The timer in the menu bar, or in the tray icon's tooltip on Windows. */
export const menuBar = (app: App): Promise<string | undefined> =>
  app.run(({ desktop }) => [...desktop.trays].map(tray => tray.getTitle() || tray.toolTip.split('\n')[0])[0])
