// npm run bench [file …]: every `bench…` function of the files beside this one, each figure as a ratio to its floor.
import { readdirSync } from 'node:fs'
import type { BenchRow } from './row.ts'

/** At 60 a second, and as a page's clock rounds it. */
const FRAME_MS = 17

const wanted = process.argv.slice(2)
const files = readdirSync(import.meta.dirname)
  .filter(file => file.endsWith('.ts') && !['run.ts', 'row.ts'].includes(file))
  .filter(file => !wanted.length || wanted.includes(file.replace(/\.ts$/, '')))

for (const file of files) {
  const exported = Object.entries((await import(`./${file}`)) as Record<string, unknown>)
  for (const [name, bench] of exported) {
    if (name.startsWith('bench')) print(await (bench as () => BenchRow[] | Promise<BenchRow[]>)())
  }
}

function print(rows: BenchRow[]): void {
  for (const row of rows) {
    const { name, measured, floor, unit = 'ms' } = row
    const ratio = `${(measured / floor).toFixed(1)} ×`
    const figures = `${figure(measured)} / ${figure(floor)} ${unit}`
    console.log(`${name.padEnd(52)} ${ratio.padStart(9)}   ${figures.padEnd(22)} ${verdict(row)}`.trimEnd())
  }
}

function verdict({ measured, floor, budget }: BenchRow): string {
  if (!budget) return ''
  const [most, words] = budget === 'frame' ? [FRAME_MS, 'a frame'] : [budget * floor, `${budget} ×`]
  return `${measured <= most ? 'within' : 'OVER'} ${words}`
}

function figure(value: number): string {
  return value >= 100 ? value.toFixed(0) : value.toPrecision(3)
}
