import { setTimeout as pause } from 'node:timers/promises'
import type { App } from '#tests/support/app.ts'

interface Traffic {
  byChannel: Record<string, number>
  running: number
  lastAt: number
}

/** Set in the main process. */
declare const traffic: Traffic

/** Longer than the longest delay between a change and a read that follows from it. */
const QUIET_MS = 2000

/** The size, as JSON, of all requests and answers of all windows from an action until there are no more. */
export async function countBytes(app: App, action: () => Promise<unknown>) {
  await untilQuiet(app)
  await app.run(() => {
    traffic.byChannel = {}
  })
  await action()
  await untilQuiet(app)
  const byChannel = await app.run(() => traffic.byChannel)
  const bytes = Object.values(byChannel).reduce((sum, sent) => sum + sent, 0)
  if (bytes === 0) throw new Error('The action made no request: nothing was measured.')
  return { bytes, byChannel }
}

/** Waits until no window has made a request for a while. */
export async function untilQuiet(app: App): Promise<void> {
  await watchRequests(app)
  await app.run(() => {
    traffic.lastAt = Date.now()
  })
  const quiet = () => app.run((_, ms) => !traffic.running && Date.now() - traffic.lastAt > ms, QUIET_MS)
  while (!(await quiet())) await pause(100)
}

function watchRequests(app: App): Promise<void> {
  return app.run(({ ipcMain }) => {
    if ('traffic' in globalThis) return
    Object.assign(globalThis, { traffic: { byChannel: {}, running: 0, lastAt: 0 } })
    const answer = ipcMain.answer.bind(ipcMain)
    ipcMain.answer = async (channel, event, args) => {
      traffic.running++
      try {
        const result = await answer(channel, event, args)
        const bytes = Buffer.byteLength(JSON.stringify([args, result]))
        traffic.byChannel[channel] = (traffic.byChannel[channel] ?? 0) + bytes
        return result
      } finally {
        traffic.running--
        traffic.lastAt = Date.now()
      }
    }
  })
}
