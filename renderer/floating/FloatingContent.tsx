import { useEffect, useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import type { FloatingTarget } from '#shared/records/floating.ts'
import type { Session } from '#shared/records/session.ts'
import { ItemDetail } from '../detail/ItemDetail.tsx'
import { ImageCard } from '../images/ImageCard.tsx'
import { type Binned, onBinned } from '../navigation/binned-items.ts'
import { Elapsed } from '../session/clock.tsx'
import { FloatingRhythm } from '../session/RhythmControls.tsx'
import { SessionTask } from '../session/SessionTask.tsx'
import { Notice } from '../ui/Notice.tsx'
import { TrashUndo } from '../ui/TrashUndo.tsx'
import { pictureOf } from './floating-title.ts'
import type { Content } from './use-floating-content.ts'

interface FloatingContentProps {
  target: FloatingTarget
  content: Content
  disabled: boolean
  /** Receives the session if that was changed. */
  onChanged: (session?: Session) => void
  /** Shows the content in the main window. With `stopTimer`, also opens the stop prompt of the session. */
  onReveal: (stopTimer: boolean) => void
  onClose: () => void
}

/** The content of a floating window, below its head. */
export function FloatingContent({
  target,
  content,
  disabled,
  onChanged,
  onReveal,
  onClose,
}: FloatingContentProps) {
  const { workspaces, conflict, session } = content
  const exists = content.item !== null
  const binned = useRef<Binned>(null)
  const [undo, offerUndo] = useState<Binned | null>(null)
  const [isDeleted, setIsDeleted] = useState(false)
  const [deletedElsewhere, setDeletedElsewhere] = useState('')
  useEffect(
    () =>
      onBinned(item => {
        binned.current = item
      }),
    [],
  )
  // Once the item is restored, by whatever window or device, it is shown again.
  useEffect(() => {
    if (!exists) return
    binned.current = null
    offerUndo(null)
    setIsDeleted(false)
  }, [exists])
  if (undo) {
    return (
      <TrashUndo
        restore={undo.restore}
        onDone={restored => {
          if (restored) offerUndo(null)
          else onClose()
        }}
      />
    )
  }
  if (isDeleted) return <p className="empty">{deletedElsewhere}</p>
  if (target.kind === 'item') {
    return (
      <>
        {/* What was typed until it was deleted isn't in the restored item. */}
        {deletedElsewhere === t('itemDetail.deletedElsewhereWithDraft') && (
          <Notice>
            <span className="grow">{deletedElsewhere}</span>
            <button type="button" className="btn bare" onClick={() => setDeletedElsewhere('')}>
              {t('common.close')}
            </button>
          </Notice>
        )}
        <ItemDetail
          itemId={target.itemId}
          workspaces={workspaces}
          embedded
          floating
          conflict={conflict}
          onOpenConflicts={() => onReveal(false)}
          onChanged={() => onChanged()}
          onClose={onClose}
          onUnavailable={notice => {
            if (binned.current) return offerUndo(binned.current)
            // Whoever deletes the item in another window expects this one to close.
            if (!notice || !document.hasFocus()) return onClose()
            setDeletedElsewhere(notice)
            setIsDeleted(true)
          }}
        />
      </>
    )
  }
  if (target.kind === 'image') {
    const picture = pictureOf(target, workspaces)
    return picture ? (
      <ImageCard workspaceId={target.workspaceId} resource={picture} />
    ) : (
      <p className="empty">{t('floatingApp.thisImageWasDetachedFromTheVesk')}</p>
    )
  }
  if (!session) return <p className="empty">{t('floatingApp.theSessionHasEnded')}</p>
  return (
    <div className="timer">
      <SessionTask session={session} disabled={disabled} onChanged={onChanged} />
      <div className="big" role="timer" aria-label={t('common.sessionElapsedTime')}>
        <Elapsed startedAt={session.startedAt} />
      </div>
      <FloatingRhythm session={session} disabled={disabled} />
      <button type="button" className="btn" disabled={disabled} onClick={() => onReveal(true)}>
        {t('floatingApp.endSession')}
      </button>
    </div>
  )
}
