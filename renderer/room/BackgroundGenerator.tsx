import { useEffect, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import { stripIpcError } from '../ui/ipc-error.ts'

export interface BackgroundGeneratorProps {
  workspaceId: string
  /** The vesk's own picture while it hangs on the wall. */
  appliedImage: string | null
  /** The vesk is gone, or another picture is being hung up. */
  disabled: boolean
  /** Hangs up the finished picture; refuses with a sentence to show. */
  apply: () => Promise<void>
}

/** Has a background made for the vesk. While the service isn't there, it says so. */
export function BackgroundGenerator(_: BackgroundGeneratorProps) {
  const [reason, setReason] = useState<string | null>(null)
  useEffect(() => {
    orvanel.backgroundAi.usage().then(
      usage => setReason(usage.reason ?? ''),
      failure => setReason(String(failure)),
    )
  }, [])
  return (
    <div className="made">
      <p className="sum">{t('backgroundGenerator.createAViewFromInsideAHanokThatSuits')}</p>
      <p role="status">{reason === null ? t('common.checking') : stripIpcError(reason)}</p>
    </div>
  )
}
