import { addDays, clampToMonth, weekdayOf } from './date-key.ts'

/** When a task repeats. Weekdays run from 0 for Sunday to 6 for Saturday, in ascending order. */
export type RecurRule =
  | { kind: 'daily' }
  | { kind: 'weekly'; weekdays: number[] }
  | { kind: 'monthly'; day: number }
  | { kind: 'after'; days: number }

/** Reads a rule as users write it, such as 매주 월수금 or "every mon and fri"; null for any other text. */
export function parseRecur(text: string | null | undefined): RecurRule | null {
  const phrase = (text ?? '').replaceAll('요일', '').trim()
  return readKorean(phrase) ?? readEnglish(phrase)
}

/** The text to store for a rule: other versions of the app can't read 매달 25일, only 매월 25일. */
export const recurToStore = (text: string): string => text.trim().replace(/^매달/, '매월')

/** The first occurrence after `from`. */
export function nextDue(rule: RecurRule, from: string): string {
  switch (rule.kind) {
    case 'daily':
      return addDays(from, 1)
    case 'after':
      return addDays(from, rule.days)
    case 'weekly': {
      const today = weekdayOf(from)
      const next = rule.weekdays.find(weekday => weekday > today) ?? rule.weekdays[0]! + 7
      return addDays(from, next - today)
    }
    case 'monthly': {
      // Counted from the rule's own day each time, so that the 31st isn't lost after February.
      const occurrence = occurrenceIn(from, rule.day, 0)
      return occurrence > from ? occurrence : occurrenceIn(from, rule.day, 1)
    }
  }
}

/** The first occurrence today or later. A rule that counts from a completion begins today. */
export const firstDue = (rule: RecurRule, today: string): string =>
  rule.kind === 'after' ? today : nextDue(rule, addDays(today, -1))

function occurrenceIn(date: string, day: number, monthsLater: number): string {
  const [year, month] = date.split('-').map(Number)
  return clampToMonth(year!, month! - 1 + monthsLater, day)
}

export const WEEKDAY_LETTERS = '일월화수목금토'
const WEEKDAY_NAMES = ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat']

/** Patterns of an English weekday, and of the separators in a list of them. */
export const WEEKDAY =
  '(?:sun(?:day)?|mon(?:day)?|tue(?:sday)?|wed(?:nesday)?|thu(?:rsday)?|fri(?:day)?|sat(?:urday)?)'
export const WEEKDAY_LIST = `${WEEKDAY}(?:(?:\\s*[,·]\\s*|\\s+(?:and\\s+)?)${WEEKDAY})*`

export const weekdayNamed = (name: string): number => WEEKDAY_NAMES.indexOf(name.slice(0, 3).toLowerCase())

function readKorean(phrase: string): RecurRule | null {
  if (phrase === '매일') return { kind: 'daily' }
  const [, letters] = /^매주([일월화수목금토\s,·]+)$/.exec(phrase) ?? []
  if (letters) return weekly(weekday => letters.includes(WEEKDAY_LETTERS[weekday]!))
  const [, day] = /^매[월달]\s*(\d{1,2})일?$/.exec(phrase) ?? []
  if (day) return monthly(Number(day))
  const [, days] = /^완료\s*후\s*(\d{1,4})일?$/.exec(phrase) ?? []
  return days ? after(Number(days)) : null
}

const weeklyInEnglish = new RegExp(`^every\\s+(?:week\\s+on\\s+)?(${WEEKDAY_LIST})$`, 'i')

function readEnglish(phrase: string): RecurRule | null {
  if (/^(?:daily|every\s+day)$/i.test(phrase)) return { kind: 'daily' }
  const names = weeklyInEnglish.exec(phrase)?.[1]?.toLowerCase()
  if (names) return weekly(weekday => names.includes(WEEKDAY_NAMES[weekday]!))
  const [, day] = /^every\s+month\s+on\s+(?:the\s+)?(\d{1,2})(?:st|nd|rd|th)?$/i.exec(phrase) ?? []
  if (day) return monthly(Number(day))
  const [, days] = /^(\d{1,4})\s+days?\s+after\s+completion$/i.exec(phrase) ?? []
  return days ? after(Number(days)) : null
}

function weekly(isListed: (weekday: number) => boolean): RecurRule | null {
  const weekdays = [0, 1, 2, 3, 4, 5, 6].filter(isListed)
  return weekdays.length > 0 ? { kind: 'weekly', weekdays } : null
}

const monthly = (day: number): RecurRule | null => (day >= 1 && day <= 31 ? { kind: 'monthly', day } : null)
const after = (days: number): RecurRule | null => (days >= 1 ? { kind: 'after', days } : null)
