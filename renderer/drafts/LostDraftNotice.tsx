import { useRef, useSyncExternalStore } from 'react'
import { t } from '#shared/language/translate.ts'
import { Dialog } from '../ui/Dialog.tsx'
import { stripIpcError } from '../ui/ipc-error.ts'
import { Notice } from '../ui/Notice.tsx'
import { type LostDrafts, lostDrafts } from './leave.ts'

/** Says that the window didn't close because a draft couldn't be written, and lets the user close it anyway. */
export function LostDraftNotice() {
  const lost = useLostDrafts()
  const back = useRef<HTMLButtonElement>(null)
  if (!lost) return null
  const accept = () => {
    lostDrafts.set({ ...lost, accepted: true })
    back.current?.focus()
  }
  return (
    <Notice wrong>
      <span className="grow">
        {lost.accepted ? t('drafts.mayLeave') : t('drafts.notKept', { reason: stripIpcError(lost.reason) })}
      </span>
      {!lost.accepted && (
        <button type="button" className="btn" onClick={accept}>
          {t('drafts.leaveAnyway')}
        </button>
      )}
      <button type="button" ref={back} className="btn bare" onClick={dismiss}>
        {lost.accepted ? t('common.cancel') : t('common.close')}
      </button>
    </Notice>
  )
}

/** The same as a modal dialog, for the main window: a notice would be unreachable behind another open dialog. */
export const LostDraftDialog = () =>
  useLostDrafts() && (
    <Dialog label={t('drafts.title')} className="lost-draft" onClose={dismiss}>
      <LostDraftNotice />
    </Dialog>
  )

export const useLostDrafts = (): LostDrafts | null =>
  useSyncExternalStore(lostDrafts.subscribe, lostDrafts.get)

const dismiss = () => lostDrafts.set(null)
