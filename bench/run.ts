// npm run bench [file …]: every `bench…` function of the files beside this one, each figure as a ratio to its floor.
import { readdirSync } from 'node:fs'
import type { BenchRow } from './row.ts'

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
  for (const { name, milliseconds, floor } of rows) {
    const ratio = `${(milliseconds / floor).toFixed(1)} ×`
    console.log(`${name.padEnd(52)} ${ratio.padStart(9)}   ${figure(milliseconds)} / ${figure(floor)} ms`)
  }
}

function figure(milliseconds: number): string {
  return milliseconds >= 100 ? milliseconds.toFixed(0) : milliseconds.toPrecision(3)
}
