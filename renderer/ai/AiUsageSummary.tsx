import { remainingCredits } from '#shared/ai/usage.ts'
import { uiLocale } from '#shared/language/locale.ts'
import { t } from '#shared/language/translate.ts'
import type { AiUsage } from '#shared/records/ai.ts'
import { Fold } from '../ui/Fold.tsx'
import { stripIpcError } from '../ui/ipc-error.ts'
import { dateFormat } from '../view/date-format.ts'
import './ai.css'

const resetTime = dateFormat({
  year: 'numeric',
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
  timeZoneName: 'short',
})

/** The price of a request and the remaining credits, shown before every paid request. */
export const AiUsageSummary = ({ usage }: { usage: AiUsage }) => (
  <div className="ai-usage">
    {usage.enabled ? (
      <Balance usage={usage} />
    ) : (
      <p className="late" role="status">
        {usage.reason ? stripIpcError(usage.reason) : t('aiUsage.unavailable')}
      </p>
    )}
    <Fold label={t('aiUsage.details')} className="ai-fold">
      <p>{t('aiUsage.shared')}</p>
      <p>{t('aiUsage.noOverage')}</p>
    </Fold>
  </div>
)

function Balance({ usage }: { usage: AiUsage }) {
  const { cost, limit, reserved, resetsAt } = usage
  const remaining = remainingCredits(usage)
  const { format } = new Intl.NumberFormat(uiLocale())
  return (
    <>
      <p>
        <strong>{t('aiUsage.requestCost', { count: cost })}</strong>
        {' · '}
        {t('aiUsage.remaining', { remaining: format(remaining), limit: format(limit) })}
      </p>
      {reserved > 0 && <p>{t('aiUsage.reserved', { count: reserved })}</p>}
      <p>{t('aiUsage.resets', { date: resetTime(new Date(resetsAt)) })}</p>
      {remaining < cost && reserved === 0 && (
        <p className="late" role="status">
          {t('aiUsage.insufficient')}
        </p>
      )}
    </>
  )
}
