import { createPortal } from 'react-dom'
import { t } from '#shared/language/translate.ts'
import { Dialog } from '../ui/Dialog.tsx'
import type { UploadEntry } from './upload-queue.ts'

export type LeaveKind = 'vesk' | 'profile'

interface UploadsLeaveDialogProps {
  kind: LeaveKind
  entries: readonly UploadEntry[]
  onWait: () => void
  onStop: () => void
}

/** Asks whether to wait for unfinished uploads. Rendered outside the page, which is inert during a leave. */
export function UploadsLeaveDialog({ kind, entries, onWait, onStop }: UploadsLeaveDialogProps) {
  const title = t('images.leaveTitle', { count: entries.length })
  return createPortal(
    <Dialog label={title} className="question" onClose={onWait}>
      <h2>{title}</h2>
      <p>{t(kind === 'vesk' ? 'images.leaveVesk' : 'images.leaveProfile')}</p>
      {entries.some(entry => entry.clipboard) && <p>{t('images.clipboardWarning')}</p>}
      <footer>
        {/* The first button gets the focus. */}
        <button type="button" className="btn l main" onClick={onWait}>
          {t('images.wait')}
        </button>
        <button type="button" className="btn l late" onClick={onStop}>
          {t('images.stopUploading')}
        </button>
      </footer>
    </Dialog>,
    document.body,
  )
}
