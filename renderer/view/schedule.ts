import { dateKey, toDate } from '#shared/dates/date-key.ts'
import { horizonKey, horizonRung, horizonStart, type Rung, stepHorizon } from '#shared/dates/horizon.ts'
import { parseQuickAdd } from '#shared/dates/quick-add.ts'
import { type MessageKey, t } from '#shared/language/translate.ts'
import type { Item } from '#shared/records/item.ts'
import type { Workspace } from '#shared/records/workspace.ts'
import { dateFormat } from './date-format.ts'
import { dayLabel, daysUntil } from './days.ts'
import { hiddenFields } from './vocabulary.ts'

type Scheduled = Pick<Item, 'dueDate' | 'horizon' | 'startTime' | 'recur'>

/** A task's schedule as a short label, or null if it has none. */
export function dueLabel(item: Scheduled, now = new Date()): string | null {
  if (!item.dueDate) return item.recur ?? horizonLabel(item.horizon, now)
  const days = daysUntil(item.dueDate, now)
  const time = item.startTime ? ` ${item.startTime}` : ''
  if (days < 0) return t('format.daysOverdue', { count: -days })
  if (days === 0) return t('format.today', { time })
  if (item.recur) return item.recur
  if (days === 1) return t('format.tomorrow', { time })
  if (days <= 7) return t('format.inDays', { days, time })
  const due = toDate(item.dueDate)
  return t('format.onDate', { date: (isThisYear(due, now) ? longDay : longDate)(due), time })
}

/** The same, without the fields that the task's vesk hides. */
export function taskScheduleLabel(
  item: Scheduled,
  workspace?: Pick<Workspace, 'hiddenFields'> | null,
  now = new Date(),
): string | null {
  const hidden = hiddenFields(workspace)
  const schedule = hidden.has('schedule') ? { dueDate: null, horizon: null, startTime: null } : item
  return dueLabel({ ...schedule, recur: hidden.has('recur') ? null : item.recur }, now)
}

const longDay = dateFormat({ month: 'long', day: 'numeric' })
const longDate = dateFormat({ year: 'numeric', month: 'long', day: 'numeric' })

const isThisYear = (day: Date, now: Date) => day.getFullYear() === now.getFullYear()

/** A label such as "This week", "Next month" or "2030"; null for an invalid horizon. */
export function horizonLabel(key: string | null | undefined, now = new Date()): string | null {
  const rung = key ? horizonRung(key) : null
  if (!key || !rung) return null
  const current = horizonKey(rung, dateKey(now))
  if (key === current) return t(near[rung].current)
  if (key === stepHorizon(current, 1)) return t(near[rung].next)
  const start = toDate(horizonStart(key))
  if (rung === 'year') return yearAlone(start)
  const date = dated[rung][isThisYear(start, now) ? 'thisYear' : 'otherYear'](start)
  return rung === 'week' ? t('format.weekOf', { date }) : date
}

const near = {
  week: { current: 'common.thisWeek', next: 'common.nextWeek' },
  month: { current: 'format.thisMonth', next: 'common.nextMonth' },
  year: { current: 'format.thisYear', next: 'format.nextYear' },
} as const satisfies Record<Rung, Record<'current' | 'next', MessageKey>>

const yearAlone = dateFormat({ year: 'numeric' })
const dated = {
  week: {
    thisYear: dateFormat({ month: 'short', day: 'numeric' }),
    otherYear: dateFormat({ year: 'numeric', month: 'short', day: 'numeric' }),
  },
  month: {
    thisYear: dateFormat({ month: 'short' }),
    otherYear: dateFormat({ year: 'numeric', month: 'short' }),
  },
}

/** The entries of the horizon menu. If the current horizon isn't among the usual ones, it comes first. */
export function horizonChoices(
  current: string | null | undefined,
  now = new Date(),
): { value: string; label: string }[] {
  const today = dateKey(now)
  const offered = (['week', 'month', 'year'] as const).flatMap(rung => {
    const key = horizonKey(rung, today)
    return [key, stepHorizon(key, 1)]
  })
  const keys = current && !offered.includes(current) ? [current, ...offered] : offered
  return keys.map(value => ({ value, label: horizonLabel(value, now) ?? value }))
}

/** A field that quick add recognises in a typed line. */
export interface HintPart {
  kind: 'day' | 'time' | 'repeat'
  label: string
}

export function quickHintParts(line: string, now = new Date()): HintPart[] {
  const { dueDate, horizon, startTime, endTime, recur } = parseQuickAdd(line, now)
  const parts: { kind: HintPart['kind']; label: string | null }[] = [
    { kind: 'day', label: dueDate && dayLabel(dueDate, now) },
    { kind: 'day', label: horizon && (horizonLabel(horizon, now) ?? horizon) },
    { kind: 'time', label: endTime ? `${startTime}–${endTime}` : startTime },
    { kind: 'repeat', label: recur },
  ]
  return parts.filter((part): part is HintPart => part.label !== null)
}

/** The fields recognised in a typed line, such as "→ 내일 15:00–17:00"; null if it is only a title. */
export function quickHint(line: string, now = new Date()): string | null {
  const parts = quickHintParts(line, now).map(({ label }) => label)
  return parts.length > 0 ? `→ ${parts.join(' ')}` : null
}
