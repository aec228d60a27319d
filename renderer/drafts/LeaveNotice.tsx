import { useEffect, useRef, useSyncExternalStore } from 'react'
import { t } from '#shared/language/translate.ts'
import { stripIpcError } from '../ui/ipc-error.ts'
import { Notice } from '../ui/Notice.tsx'
import { leaveRefusal } from './leave.ts'
import './drafts.css'

/** Shows why the window couldn't be left, above open dialogs, until the next click, edit or Escape. */
export function LeaveNotice() {
  const reason = useSyncExternalStore(leaveRefusal.subscribe, leaveRefusal.get)
  const layer = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (reason === null) return
    layer.current?.showPopover()
    const listening = new AbortController()
    const dismiss = () => leaveRefusal.set(null)
    const options = { signal: listening.signal, capture: true }
    for (const event of ['pointerdown', 'input']) window.addEventListener(event, dismiss, options)
    window.addEventListener('keydown', press => press.key === 'Escape' && dismiss(), options)
    return () => listening.abort()
  }, [reason])
  return (
    reason !== null && (
      <div ref={layer} popover="manual" className="leave-notice">
        <Notice wrong>{t('leave.notYet', { reason: stripIpcError(reason) })}</Notice>
      </div>
    )
  )
}
