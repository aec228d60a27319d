import { t } from '#shared/language/translate.ts'
import { dateFormat } from '../view/date-format.ts'

const format = dateFormat({ month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' })

/** An instant, as ISO text or epoch milliseconds. */
export const timeLabel = (at: string | number): string => format(new Date(at))

export const CountLabel = ({ text, count }: { text: string; count: number }) => (
  <>
    {text} <span className="count">{t('common.count', { count })}</span>
  </>
)
