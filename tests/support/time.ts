// Time in stories: the clock of the device, what it shows and rings, and how long a long story may wait.
import type { Page } from 'playwright-core'
import type { App } from './app.ts'

/** For a story of many steps and several starts. These limits only end one that hangs; a slow machine stays far below. */
export const LONG_STORY = 600_000
export const soon = { timeout: 60_000 }

/** The main window, each step in it with the patience of a long story; to be asked again after each start. */
export function patiently(app: App): Promise<Page> {
  app.context.setDefaultTimeout(soon.timeout)
  return app.window()
}

/** Holds the clock at an instant, in the main process and the open windows, as timers go on; null lets it run again. */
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

/** What the system has announced so far. */
export const bells = (app: App): Promise<string[]> =>
  app.run(({ desktop }) => desktop.notifications.map(({ title }) => title))

/** The timer in the menu bar, or behind the icon on Windows. */
export const menuBar = (app: App): Promise<string | undefined> =>
  app.run(({ desktop }) => [...desktop.trays].map(tray => tray.getTitle() || tray.toolTip.split('\n')[0])[0])
