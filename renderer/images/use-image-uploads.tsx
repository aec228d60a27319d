import { useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { errorMessage } from '#shared/error-message.ts'
import type { Image } from '#shared/records/image.ts'
import { leaveRefusal } from '../drafts/leave.ts'
import { useLatest } from '../ui/use-latest.ts'
import { type LeaveKind, UploadsLeaveDialog } from './UploadsLeaveDialog.tsx'
import { ImageUploadQueue, type UploadEntry } from './upload-queue.ts'

type Completed = (image: Image, entry: UploadEntry) => void

/** A vesk's upload queue, and the question that is asked before it is left with entries in it. */
export function useImageUploads(workspaceId: string, completed: Completed) {
  const onCompleted = useLatest(completed)
  const queue = useMemo(
    () =>
      new ImageUploadQueue(workspaceId, orvanel.images, (image, entry) => onCompleted.current(image, entry)),
    [workspaceId, onCompleted],
  )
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

  /** Asks before another page opens, which waits for the answer. */
  const mayLeaveVesk = useCallback(
    async () => queue.snapshot().length === 0 || new Promise<boolean>(then => ask('vesk', then)),
    [queue, ask],
  )

  /**
   * Whether the window can be left at once. If not, the question stays for as long as the user likes, and a yes starts
   * the leave anew: no leave waits for an answer, since all windows stand still meanwhile.
   */
  const mayLeaveWindow = useCallback(() => {
    if (queue.snapshot().length === 0) return true
    ask('profile', leave => {
      if (leave) orvanel.account.leaveAgain().catch(failure => leaveRefusal.set(errorMessage(failure)))
    })
    return false
  }, [queue, ask])

  // The uploads may finish while the question is open: there is then nothing left to ask about.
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
