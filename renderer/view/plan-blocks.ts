import { addDays, dateKey, toDate } from '#shared/dates/date-key.ts'
import { uiLocale } from '#shared/language/locale.ts'
import { t } from '#shared/language/translate.ts'
import type { PlanBlock } from '#shared/records/calendar.ts'
import { timeHM } from './days.ts'

type Span = Pick<PlanBlock, 'start' | 'end'>

/** Such as 09:00–10:30. Midnight at the end is 24:00. */
export function timeRange({ start, end }: Span): string {
  const until = timeHM(end)
  return `${timeHM(start)}–${until === '00:00' ? '24:00' : until}`
}

export const isNow = ({ start, end }: Span, now = Date.now()): boolean =>
  Date.parse(start) <= now && now < Date.parse(end)

/** The blocks' parts that fall on today. */
export function clipToDay(blocks: readonly PlanBlock[], now = Date.now()): PlanBlock[] {
  const today = dateKey(new Date(now))
  const midnight = toDate(today).getTime()
  const nextMidnight = toDate(addDays(today, 1)).getTime()
  return blocks.flatMap(block => {
    const start = Math.max(Date.parse(block.start), midnight)
    const end = Math.min(Date.parse(block.end), nextMidnight)
    if (end <= start) return []
    return [{ ...block, start: new Date(start).toISOString(), end: new Date(end).toISOString() }]
  })
}

/** Joins adjacent and overlapping blocks of the same task or vesk, and sorts the result by start. */
export function mergeBlocks(blocks: readonly PlanBlock[]): PlanBlock[] {
  const runs: PlanBlock[] = []
  for (const group of Map.groupBy(blocks, identity).values()) {
    let run: PlanBlock | undefined
    for (const block of group.sort(byStart)) {
      if (run && Date.parse(block.start) <= Date.parse(run.end)) {
        if (Date.parse(block.end) > Date.parse(run.end)) run.end = block.end
      } else {
        run = { ...block }
        runs.push(run)
      }
    }
  }
  const titles = new Intl.Collator(uiLocale())
  return runs.sort(
    (a, b) => byStart(a, b) || Date.parse(a.end) - Date.parse(b.end) || titles.compare(a.title, b.title),
  )
}

const identity = ({ itemId, workspaceId, title }: PlanBlock) =>
  itemId ? `item:${itemId}` : (workspaceId ?? `title:${title}`)

const byStart = (a: Span, b: Span) => Date.parse(a.start) - Date.parse(b.start)

/** The total length of the blocks, without those of tasks. */
export function plannedLabel(blocks: readonly PlanBlock[]): string {
  const own = blocks.filter(block => !block.itemId)
  const total = own.reduce((sum, { start, end }) => sum + Date.parse(end) - Date.parse(start), 0)
  const minutes = Math.round(total / 60_000)
  const h = Math.floor(minutes / 60)
  const m = minutes % 60
  if (h === 0) return t('format.min', { m })
  return m === 0 ? t('format.hr', { h }) : t('format.hrMin', { h, m })
}
