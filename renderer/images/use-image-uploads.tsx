import { useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import type { Image } from '#shared/records/image.ts'
import { useLatest } from '../ui/use-latest.ts'
import { type LeaveKind, UploadsLeaveDialog } from './UploadsLeaveDialog.tsx'
import { ImageUploadQueue } from './upload-queue.ts'

/** A vesk's upload queue, and the question that is asked before it is left with entries in it. */
export function useImageUploads(workspaceId: string, completed: (image: Image) => void) {
  const onCompleted = useLatest(completed)
  const queue = useMemo(
    () => new ImageUploadQueue(workspaceId, orvanel.images, image => onCompleted.current(image)),
    [workspaceId, onCompleted],
  )
  const entries = useSyncExternalStore(queue.subscribe, queue.snapshot)
  const question = useRef<PromiseWithResolvers<boolean> | null>(null)
  const [asked, setAsked] = useState<LeaveKind | null>(null)

  const answer = useCallback((leave: boolean) => {
    question.current?.resolve(leave)
    question.current = null
    setAsked(null)
  }, [])
  const cancelLeave = useCallback(() => answer(false), [answer])

  const checkLeave = useCallback(
    async (kind: LeaveKind = 'vesk'): Promise<boolean> => {
      if (queue.snapshot().length === 0) return true
      if (!question.current) {
        question.current = Promise.withResolvers()
        setAsked(kind)
      }
      return question.current.promise
    },
    [queue],
  )

  // The uploads may finish while the question is open: there is then nothing left to ask about.
  const empty = entries.length === 0
  useEffect(() => {
    if (asked && empty) answer(true)
  }, [asked, empty, answer])

  useEffect(
    () => () => {
      cancelLeave()
      queue.stop()
    },
    [queue, cancelLeave],
  )

  function stop() {
    queue.stop()
    answer(true)
  }
  const dialog = asked && (
    <UploadsLeaveDialog kind={asked} entries={entries} onWait={cancelLeave} onStop={stop} />
  )
  return { queue, entries, checkLeave, cancelLeave, dialog }
}
