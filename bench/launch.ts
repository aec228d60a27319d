import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { App } from '#local/desktop/launch.ts'
import { onLeave } from '#tests/support/signed-in.ts'
import { filledProfile } from './filled-profile.ts'
import type { BenchRow } from './row.ts'

const empty = join(import.meta.dirname, 'empty/main.ts')
const built = join(import.meta.dirname, '../dist/main/main.js')

/**
 * From the start of the process to the first text on the screen, and with a profile of 10,000 items to the layout in
 * which one works. The floor is an app that is one empty window.
 */
export async function benchLaunch(): Promise<BenchRow[]> {
  const userData = await filledProfile(10_000)
  try {
    const apps = {
      floor: () => launch(empty),
      entry: () => launch(built),
      profile: () => launch(built, userData),
    }
    // The first start of each writes caches that later ones read, and the fastest is the least disturbed.
    for (const start of Object.values(apps)) await start()
    const fastest = { floor: Infinity, entry: Infinity, profile: Infinity }
    for (let round = 0; round < 3; round++) {
      for (const name of ['floor', 'entry', 'profile'] as const) {
        fastest[name] = Math.min(fastest[name], await apps[name]())
      }
    }
    const { floor, entry, profile } = fastest
    return [
      { name: 'launch to a painted window', measured: entry, floor, budget: 2 },
      { name: 'launch to a usable window with 10,000 items', measured: profile, floor },
    ]
  } finally {
    rmSync(userData, { recursive: true, force: true, maxRetries: 20 })
  }
}

async function launch(main: string, userData?: string): Promise<number> {
  const started = Date.now()
  await using app = await App.launch(main, { userData })
  const window = await app.window()
  const painted = await window.evaluate(
    () =>
      new Promise<number>(done => {
        new PerformanceObserver(list => {
          const [paint] = list.getEntriesByName('first-contentful-paint')
          if (paint) done(performance.timeOrigin + paint.startTime)
        }).observe({ type: 'paint', buffered: true })
      }),
  )
  if (!userData) return painted - started
  // The working layout stands once its first reads have been answered.
  await window.getByRole('button', { name: '설정', exact: true }).waitFor()
  const usable = Date.now()
  for (const page of [window, await app.window('capture')]) await onLeave(page)
  return usable - started
}
