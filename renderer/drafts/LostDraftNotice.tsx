import { useSyncExternalStore } from 'react'
import { t } from '#shared/language/translate.ts'
import { stripIpcError } from '../ui/ipc-error.ts'
import { Notice } from '../ui/Notice.tsx'
import { lostDrafts } from './leave.ts'

/** Says why a window didn't close, when a draft couldn't be written, and lets the user give that draft up. */
export function LostDraftNotice({ className }: { className?: string }) {
  const lost = useSyncExternalStore(lostDrafts.subscribe, lostDrafts.get)
  if (!lost) return null
  return (
    <Notice wrong className={className}>
      <span className="grow">
        {lost.accepted ? t('drafts.mayLeave') : t('drafts.notKept', { reason: stripIpcError(lost.reason) })}
      </span>
      {!lost.accepted && (
        <button type="button" className="btn" onClick={() => lostDrafts.set({ ...lost, accepted: true })}>
          {t('drafts.leaveAnyway')}
        </button>
      )}
      <button type="button" className="btn bare" onClick={() => lostDrafts.set(null)}>
        {lost.accepted ? t('common.cancel') : t('common.close')}
      </button>
    </Notice>
  )
}
