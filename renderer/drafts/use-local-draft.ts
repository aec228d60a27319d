import { useEffect, useMemo, useRef, useState } from 'react'
import { logFailure } from '../ui/log.ts'
import { DraftWriter } from './draft-writer.ts'
import { liveDrafts } from './leave.ts'

/** How long the input stays the same before it is written. */
const PAUSE_MS = 250

/**
 * Keeps an editor's unsaved input as a draft on this device, so that a crash, a relaunch or an export has it.
 * `value` is anything JSON can hold, or null while nothing is unsaved; where that takes long to say at every key
 * press, a function that says it, a new one after each change. Answers how to drop the draft.
 */
export function useLocalDraft(label: string, value: unknown): () => Promise<void> {
  const [writer] = useState(() => new DraftWriter(orvanel.drafts.save))
  const content = useMemo(
    () => (typeof value === 'function' ? () => asJson(value()) : asJson(value)),
    [value],
  )
  // While rendering, so that a leave in the same moment already finds it.
  writer.snapshot = { label, content }

  useEffect(() => {
    const flush = (seal: boolean) => writer.flush(seal)
    liveDrafts.add(flush)
    return () => {
      // A draft that couldn't be written stays for the next leave to try again.
      writer.flush().then(() => liveDrafts.delete(flush), logFailure('writing a draft'))
    }
  }, [writer])

  const written = useRef<typeof content>(undefined)
  useEffect(() => {
    if (content === written.current) return
    written.current = content
    const timer = setTimeout(() => writer.flush().catch(logFailure('writing a draft')), PAUSE_MS)
    return () => clearTimeout(timer)
  }, [writer, content])

  return async () => {
    writer.snapshot = { label, content: null }
    try {
      await writer.flush()
    } catch (failure) {
      const retry = async () => {
        await writer.flush()
        liveDrafts.delete(retry)
      }
      liveDrafts.add(retry)
      throw failure
    }
  }
}

const asJson = (value: unknown): string | null => (value === null ? null : JSON.stringify(value))
