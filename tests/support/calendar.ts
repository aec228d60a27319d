import { setTimeout as pause } from 'node:timers/promises'
import type { ConsentChoices, Google } from '#local/google/google.ts'
import type { App } from './app.ts'

/** Which side does the calendar work: the device with its own grant, or the local cloud after the move. */
export type CalendarRoute = 'device' | 'server'

/** Connects the calendar of a signed-in app, with access to the user's own events. */
export async function connectCalendar(app: App, google: Google, route: CalendarRoute): Promise<void> {
  const window = await app.window()
  if (route === 'server')
    await consenting(app, google, () => window.evaluate(() => orvanel.calendar.connect()))
  await consenting(app, google, () => window.evaluate(() => orvanel.calendar.connectEvents()))
}

/** Runs `connect`, and accepts every consent page that the app opens until it has finished. */
export async function consenting<Result>(
  app: App,
  google: Google,
  connect: () => Promise<Result>,
  choices?: ConsentChoices,
): Promise<Result> {
  const opened = () => app.run(({ desktop }) => desktop.opened)
  let seen = (await opened()).length
  let hasSettled = false
  const settle = () => {
    hasSettled = true
  }
  const result = connect()
  result.then(settle, settle)
  while (!hasSettled) {
    const address = (await opened())[seen]
    if (address) seen++
    if (address?.startsWith(google.origin)) await google.consent(address, choices)
    else await pause(25)
  }
  return result
}
