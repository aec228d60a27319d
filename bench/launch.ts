import { join } from 'node:path'
import { App } from '#local/desktop/launch.ts'
import type { BenchRow } from './row.ts'

const empty = join(import.meta.dirname, 'empty/main.ts')
const built = join(import.meta.dirname, '../dist/main/main.js')

/** From the start of the process to the first text on the screen, against an app that is one empty window. */
export async function benchLaunch(): Promise<BenchRow[]> {
  // The first start of each writes caches that later ones read, and the fastest is the least disturbed.
  await launch(empty)
  await launch(built)
  const floors: number[] = []
  const launches: number[] = []
  for (let round = 0; round < 3; round++) {
    floors.push(await launch(empty))
    launches.push(await launch(built))
  }
  return [
    { name: 'launch to a painted window', milliseconds: Math.min(...launches), floor: Math.min(...floors) },
  ]
}

async function launch(main: string): Promise<number> {
  const started = Date.now()
  await using app = await App.launch(main)
  const painted = await (await app.window()).evaluate(
    () =>
      new Promise<number>(done => {
        new PerformanceObserver(list => {
          const [paint] = list.getEntriesByName('first-contentful-paint')
          if (paint) done(performance.timeOrigin + paint.startTime)
        }).observe({ type: 'paint', buffered: true })
      }),
  )
  return painted - started
}
