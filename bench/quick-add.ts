import { parseQuickAdd } from '#shared/dates/quick-add.ts'
import type { BenchRow } from './row.ts'

/** Reading a typed line as its preview does at each keystroke, against merely splitting it into words. */
export function benchQuickAdd(): BenchRow[] {
  const typed = [
    '보고서 내일 오후 3시~5시',
    '매주 월수금 운동',
    '그냥 적어 둔 할 일',
    'Gym every monday at 7am',
    'A plain title with nothing to read',
  ]
  const keystrokes = typed.flatMap(line => [...line].map((_, at) => line.slice(0, at + 1)))
  const pasted = ['회의 자료 '.repeat(16_667)]
  return [
    row('quick add, per keystroke', keystrokes, 200),
    row('quick add, a pasted line of 100,000 characters', pasted, 50),
  ]
}

function row(name: string, lines: string[], rounds: number): BenchRow {
  const now = new Date()
  return {
    name,
    milliseconds: perLine(lines, rounds, line => parseQuickAdd(line, now)),
    floor: perLine(lines, rounds, line => line.split(/\s+/)),
  }
}

function perLine(lines: string[], rounds: number, read: (line: string) => unknown): number {
  const all = () => {
    for (let round = 0; round < rounds; round++) lines.forEach(read)
  }
  all()
  const started = performance.now()
  all()
  return (performance.now() - started) / (rounds * lines.length)
}
