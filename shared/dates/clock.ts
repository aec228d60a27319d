import { twoDigits } from './date-key.ts'

/** A time of day as it was read. `spoken`: the phrase itself says whether it is AM or PM. */
export interface ClockReading {
  hour: number
  minute: number
  spoken: boolean
}

export type Time = Pick<ClockReading, 'hour' | 'minute'>

export const hhmm = ({ hour, minute }: Time): string => `${twoDigits(hour)}:${twoDigits(minute)}`

const NOON: ClockReading = { hour: 12, minute: 0, spoken: true }

/** Reads 오후 3시 반, 15:30 or 정오. Without a word for AM or PM, the hour is one of 24. */
export function readClock(text: string): ClockReading | null {
  const phrase = text.trim()
  if (phrase === '정오') return { ...NOON }
  const [, half, colonHour, colonMinute, spokenHour, spokenMinute, thirty] = koreanClock.exec(phrase) ?? []
  const hour = colonHour ?? spokenHour
  if (hour === undefined) return null
  const minute = thirty ? 30 : Number(colonMinute ?? spokenMinute ?? 0)
  return valid({ hour: inHalf(half, Number(hour)), minute, spoken: half !== undefined })
}

export const HALF_OF_DAY = '오전|오후|아침|새벽|낮|저녁|밤'

const koreanClock = new RegExp(
  `^(?:(${HALF_OF_DAY})\\s*)?(?:(\\d{1,2}):(\\d{2})|(\\d{1,2})\\s*시(?:\\s*(\\d{1,2})\\s*분|\\s*(반))?)$`,
)

function inHalf(half: string | undefined, hour: number): number {
  if (half === undefined || hour > 12) return hour
  const morning = half === '오전' || half === '아침' || half === '새벽'
  // 밤 12시 is the midnight with which the written date begins.
  if (hour === 12) return morning || half === '밤' ? 0 : 12
  return morning ? hour : hour + 12
}

/** Reads 3pm, 3.30pm, 3:30 or noon; a lone hour, or 3.30, only where `bare` allows it. */
export function readEnglishClock(text: string, bare: boolean): ClockReading | null {
  const phrase = text.trim().toLowerCase()
  if (phrase === 'noon') return { ...NOON }
  const [, digits, minutes, half] = /^(\d{1,2})(?:[:.](\d{2}))?\s*(am|pm)?$/.exec(phrase) ?? []
  const spoken = phrase.includes(':') || half !== undefined
  if (digits === undefined || !(spoken || bare)) return null
  const hour = Number(digits)
  const minute = Number(minutes ?? 0)
  if (half === undefined) return valid({ hour, minute, spoken })
  if (hour < 1 || hour > 12) return null
  return valid({ hour: (hour % 12) + (half === 'pm' ? 12 : 0), minute, spoken })
}

/** The end of a range: 10시~2시 ends in the afternoon, since its end doesn't say AM or PM. */
export function closeRange(start: Time, end: ClockReading): Time {
  const from = start.hour * 60 + start.minute
  const to = end.hour * 60 + end.minute
  const later = to + 12 * 60
  const moves = !end.spoken && to <= from && later > from && later < 24 * 60
  return { hour: moves ? end.hour + 12 : end.hour, minute: end.minute }
}

const valid = (clock: ClockReading) => (clock.hour > 23 || clock.minute > 59 ? null : clock)
