import { parseQuickAdd } from '#shared/dates/quick-add.ts'
import type { RatioRow } from './row.ts'

/** Parsing a typed line, as its preview does at each key press, compared with splitting it into words. */
export function benchQuickAdd(): RatioRow[] {
  const typed = [
    '보고서 내일 오후 3시~5시',
    '매주 월수금 운동',
    '그냥 적어 둔 할 일',
    'Gym every monday at 7am',
    'A plain title with nothing to read',
  ]
  const keystrokes = typed.flatMap(line => [...line].map((_, at) => line.slice(0, at + 1)))
  const perKeystroke = row('', keystrokes, 200)
  const linesASecond = Math.round(1000 / perKeystroke.measured).toLocaleString('en-US')
  const hard = HARD_LINES.map(line => row('quick add, the slowest such line that we know', [line], 5))
  return [
    { ...perKeystroke, name: `quick add, per keystroke (${linesASecond} a second)` },
    row('quick add, a pasted line of 100,000 characters', [long('', '회의 자료 ', ' 내일 3시')], 50),
    hard.reduce((slowest, next) => (next.measured > slowest.measured ? next : slowest)),
  ]
}

const long = (start: string, middle: string, end: string) =>
  start + middle.repeat(100_000 / middle.length) + end

/** Lines that take long to parse: very long lists and gaps, followed by phrases. */
const HARD_LINES = [
  long('x 매주 월', '월', ' 내일 3pm'),
  long('x 매주 월', '월요일, ', '월 내일 3pm'),
  long('x every mon ', 'mon ', ' tomorrow 3pm'),
  long('x every ', 'monday and ', 'x. tomorrow 3pm'),
  long('x 3', ' ', ' 내일 3pm 매일'),
  long('x 매주 월', ' ', ',x 내일 3pm'),
  long('', 'every mon ', '내일 3시'),
  long('3시 ~', '3 - ', ' 3pm'),
]

function row(name: string, lines: string[], rounds: number): RatioRow {
  const now = new Date()
  return {
    name,
    measured: perLine(lines, rounds, line => parseQuickAdd(line, now)),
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
