// npm run bench [file …]: runs every `bench…` function of the files beside this one, and shows each value as a ratio
// to its floor. Exits non-zero when a budget in bytes or requests is exceeded; times depend too much on the machine for that.
import { readdirSync } from 'node:fs'
import type { BenchRow, BytesRow, CountRow, RatioRow } from './row.ts'

/** One frame at 60 Hz, as a page's clock rounds it. */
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
    if ('bytes' in row) printBytes(row)
    else if ('count' in row) printCount(row)
    else printRatio(row)
  }
}

function printRatio(row: RatioRow): void {
  const { name, measured, floor, unit = 'ms' } = row
  const figures = `${figure(measured)} / ${figure(floor)} ${unit}`
  printLine(name, `${(measured / floor).toFixed(1)} ×`, figures, verdict(row))
}

function printBytes({ name, bytes, maxBytes, byChannel }: BytesRow): void {
  const within = bytes <= maxBytes
  printLine(name, '', kilobytes(bytes), `${within ? 'within' : 'OVER'} ${kilobytes(maxBytes)}`)
  if (within) return
  process.exitCode = 1
  const largest = Object.entries(byChannel).sort(([, a], [, b]) => b - a)
  for (const [channel, sent] of largest.slice(0, 3)) printLine(`  ${channel}`, '', kilobytes(sent), '')
}

function printCount({ name, count, maxCount }: CountRow): void {
  printLine(name, '', String(count), `${count <= maxCount ? 'within' : 'OVER'} ${maxCount}`)
  if (count > maxCount) process.exitCode = 1
}

function printLine(name: string, ratio: string, figures: string, verdict: string): void {
  console.log(`${name.padEnd(52)} ${ratio.padStart(9)}   ${figures.padEnd(22)} ${verdict}`.trimEnd())
}

function verdict({ measured, floor, budget }: RatioRow): string {
  if (!budget) return ''
  const judge = (most: number, words: string) => `${measured <= most ? 'within' : 'OVER'} ${words}`
  if (budget === 'frame') return judge(FRAME_MS, 'a frame')
  return typeof budget === 'number'
    ? judge(budget * floor, `${budget} ×`)
    : judge(budget.ms, `${budget.ms} ms`)
}

function kilobytes(bytes: number): string {
  return `${figure(bytes / 1000)} KB`
}

function figure(value: number): string {
  return value >= 100 ? value.toFixed(0) : value.toPrecision(3)
}
