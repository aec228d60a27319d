import { t } from '#shared/language/translate.ts'
import { dateFormat } from '../view/date-format.ts'

/** The trimmed lines of a text, without the empty ones. */
export const lines = (text: string): string[] =>
  text
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean)

export const duration = (ms: number): string =>
  t('activityPanel.minSec', { ms: Math.floor(ms / 60_000), ms2: Math.floor(ms / 1000) % 60 })

const dateAndTime = dateFormat({
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  // Korean writes "9시 5분 3초" for numeric hours.
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
})

export const instant = (ms: number): string => dateAndTime(new Date(ms))
