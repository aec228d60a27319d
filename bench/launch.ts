import { join } from 'node:path'
import { App } from '#local/desktop/launch.ts'
import { livedInProfile } from '#tests/support/lived-in.ts'
import { onLeave } from '#tests/support/signed-in.ts'
import { tempFolder } from '#tests/support/temp-folder.ts'
import type { BenchRow } from './row.ts'

const empty = join(import.meta.dirname, 'empty/main.ts')
const built = join(import.meta.dirname, '../dist/main/main.js')

/**
 * The time from the start of the process to the first visible text and, with a profile of three years, to the
 * first cards of its board. The floor is an app with one empty window.
 */
export async function benchLaunch(): Promise<BenchRow[]> {
  using folder = tempFolder()
  await livedInProfile(folder.path)
  const apps = {
    floor: () => launch(empty),
    entry: () => launch(built),
    profile: () => launch(built, folder.path),
  }
  // The first start of each writes caches for later ones, and the fastest start is the least disturbed one.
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
    { name: 'launch to the first cards, after three years', measured: profile, floor, budget: 1.9 },
  ]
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
  const usable = await window.evaluate(async () => {
    while (!document.querySelector('.card .row')) await new Promise(requestAnimationFrame)
    return Date.now()
  })
  for (const page of [window, await app.window('capture')]) await onLeave(page)
  return usable - started
}
