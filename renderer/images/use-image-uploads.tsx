import { useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { errorMessage } from '#shared/error-message.ts'
import { leaveRefusal } from '../drafts/leave.ts'
import { type LeaveKind, UploadsLeaveDialog } from './UploadsLeaveDialog.tsx'
import { ImageUploadQueue } from './upload-queue.ts'

/** A vesk's upload queue, with the dialog that is shown before a leave would interrupt it. */
export function useImageUploads(workspaceId: string) {
  const queue = useMemo(() => new ImageUploadQueue(workspaceId, orvanel.images), [workspaceId])
  const entries = useSyncExternalStore(queue.subscribe, queue.snapshot)
  const question = useRef<((leave: boolean) => void) | null>(null)
  const [asked, setAsked] = useState<LeaveKind | null>(null)

  const ask = useCallback((kind: LeaveKind, then: (leave: boolean) => void) => {
    question.current?.(false)
    question.current = then
    setAsked(kind)
  }, [])
  const answer = useCallback((leave: boolean) => {
    const then = question.current
    question.current = null
    setAsked(null)
    then?.(leave)
  }, [])

  /** Runs before another page opens. The navigation waits for the user's answer. */
  const mayLeaveVesk = useCallback(
    async () => queue.snapshot().length === 0 || new Promise<boolean>(then => ask('vesk', then)),
    [queue, ask],
  )

  /**
   * Whether the window can be left now. If not, refuses and shows the dialog, whose answer may start a new leave. A leave
   * never waits for the user, since all windows are inert during it.
   */
  const mayLeaveWindow = useCallback(() => {
    if (queue.snapshot().length === 0) return true
    ask('profile', leave => {
      if (leave) orvanel.account.leaveAgain().catch(failure => leaveRefusal.set(errorMessage(failure)))
    })
    return false
  }, [queue, ask])

  // If the uploads finish while the dialog is open, it isn't needed any more.
  const empty = entries.length === 0
  useEffect(() => {
    if (asked && empty) answer(true)
  }, [asked, empty, answer])

  useEffect(
    () => () => {
      answer(false)
      queue.stop()
    },
    [queue, answer],
  )

  function stop() {
    queue.stop()
    answer(true)
  }
  const dialog = asked && (
    <UploadsLeaveDialog kind={asked} entries={entries} onWait={() => answer(false)} onStop={stop} />
  )
  return { queue, entries, mayLeaveVesk, mayLeaveWindow, dialog }
}
