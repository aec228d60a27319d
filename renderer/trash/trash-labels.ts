import { t } from '#shared/language/translate.ts'
import type { Session } from '#shared/records/session.ts'
import { dateFormat } from '../view/date-format.ts'

const DAY_MS = 86_400_000
const timeOfDay = dateFormat({ hour: '2-digit', minute: '2-digit' })
const dateAndTime = dateFormat({ month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' })

export const deletedLabel = (binned: string): string =>
  t('trashView.deleted', { date: dateAndTime(new Date(binned)) })

export function sessionTimes({ startedAt, stoppedAt }: Pick<Session, 'startedAt' | 'stoppedAt'>): string {
  const start = new Date(startedAt)
  const stop = stoppedAt ? new Date(stoppedAt) : null
  const minutes = Math.max(0, Math.round(((stop ?? start).getTime() - start.getTime()) / 60_000))
  const duration =
    minutes >= 60
      ? t('trashView.durationHours', { hours: Math.floor(minutes / 60), minutes: minutes % 60 })
      : t('trashView.duration', { minutes })
  return `${dateAndTime(start)}–${stop ? timeOfDay(stop) : ''} · ${duration}`
}

export const daysLeft = (purgeAt: string, now: number): number =>
  Math.ceil((Date.parse(purgeAt) - now) / DAY_MS)

export function remaining(purgeAt: string, now: number): string {
  const count = daysLeft(purgeAt, now)
  return count > 0 ? t('trashView.purgesIn', { count }) : t('trashView.purgesToday')
}
