import { expect, test } from 'vitest'
import { dateKey, toDate } from './date-key.ts'
import { firstDue, nextDue, parseRecur, type RecurRule } from './recur.ts'

const weekly = (...weekdays: number[]): RecurRule => ({ kind: 'weekly', weekdays })
const monthly = (day: number): RecurRule => ({ kind: 'monthly', day })
const after = (days: number): RecurRule => ({ kind: 'after', days })

test.each<[string, RecurRule]>([
  [' 매일\t', { kind: 'daily' }],
  ['EVERY  DAY', { kind: 'daily' }],
  ['daily', { kind: 'daily' }],
  ['매주 월요일, 수요일', weekly(1, 3)],
  ['매주월수', weekly(1, 3)],
  ['매주 토·일', weekly(0, 6)],
  ['매주 월,,수', weekly(1, 3)],
  ['every Friday, wed and mon', weekly(1, 3, 5)],
  ['every week on tue, thu', weekly(2, 4)],
  ['매월 15', monthly(15)],
  ['every month on the 1st', monthly(1)],
  ['every month on 31', monthly(31)],
  ['완료후90', after(90)],
  ['1 day after completion', after(1)],
])('"%s" is a rule', (text, rule) => {
  expect(parseRecur(text)).toEqual(rule)
})

test.each([
  '',
  '매주',
  '매주 ,',
  '매주 월 and 수',
  '매주 월 / 수',
  '매월 0일',
  '매월 32일',
  '완료 후 0일',
  '10000 days after completion',
  'every other day',
  'every weekday',
  'weekly',
  'every week monday',
  'every monday at 7am',
])('"%s" is none', text => {
  expect(parseRecur(text)).toBeNull()
})

test('a rule for the 31st keeps to the last day of short months and never drifts', () => {
  const rounds = ['2027-12-31']
  while (rounds.length < 6) rounds.push(nextDue(monthly(31), rounds.at(-1)!))
  expect(rounds.slice(1)).toEqual(['2028-01-31', '2028-02-29', '2028-03-31', '2028-04-30', '2028-05-31'])
})

test('a rule that counts from completion begins today and repeats its number of days later', () => {
  expect(firstDue(after(90), '2026-09-09')).toBe('2026-09-09')
  expect(nextDue(after(90), '2026-09-09')).toBe('2026-12-08')
})

test('occurrences agree with a day-by-day search', () => {
  const random = seeded(20260909)
  for (let run = 0; run < 4000; run++) {
    const start = new Date(2024, 0, 1 + random(3000))
    const letters = [...'일월화수목금토'].filter(() => random(3) === 0).join('')
    const text = ['매일', `매주 ${letters || '월'}`, `매월 ${1 + random(31)}일`][random(3)]!
    const rule = parseRecur(text)!
    const today = dateKey(start)
    expect(firstDue(rule, today), `${text}, first from ${today}`).toBe(walk(rule, start, 0))
    expect(nextDue(rule, today), `${text}, next after ${today}`).toBe(walk(rule, start, 1))
  }
})

/** The first day that suits the rule, trying one after another. */
function walk(rule: RecurRule, from: Date, skip: number): string {
  const day = toDate(dateKey(from))
  day.setDate(day.getDate() + skip)
  while (!suits(rule, day)) day.setDate(day.getDate() + 1)
  return dateKey(day)
}

function suits(rule: RecurRule, day: Date): boolean {
  if (rule.kind === 'weekly') return rule.weekdays.includes(day.getDay())
  if (rule.kind !== 'monthly') return true
  const tomorrow = new Date(day.getFullYear(), day.getMonth(), day.getDate() + 1)
  const isLast = tomorrow.getMonth() !== day.getMonth()
  return day.getDate() === rule.day || (isLast && day.getDate() < rule.day)
}

function seeded(seed: number): (below: number) => number {
  let state = seed
  return below => {
    state = (state * 48271) % 2147483647
    return state % below
  }
}
