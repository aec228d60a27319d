import { useEffect, useState } from 'react'
import { useRead } from '../ui/use-read.ts'

const REFRESH_MS = 60_000
/** `checking` turns true only after this delay. A quick read must not flicker or disable the focused control. */
const SLOW_READ_MS = 200

/** A vesk's recent records, kept up to date. A failed read removes them, and each new read clears the error. */
export function useResumeContext(workspaceId: string, revision: string) {
  const [error, setError] = useState('')
  const [slowReads, setSlowReads] = useState(0)

  async function read() {
    setError('')
    let slow = false
    const timer = setTimeout(() => {
      slow = true
      setSlowReads(count => count + 1)
    }, SLOW_READ_MS)
    try {
      return await orvanel.resume.context(workspaceId)
    } finally {
      clearTimeout(timer)
      if (slow) setSlowReads(count => count - 1)
    }
  }

  const { value, setValue, reload } = useRead(read, [workspaceId, revision], {
    tables: ['sessions', 'items', 'workspaces'],
    onFocus: true,
    onError(message) {
      setValue(() => null)
      setError(message)
    },
  })

  useEffect(() => {
    const unsubscribe = orvanel.activity.onChanged(reload)
    const timer = setInterval(reload, REFRESH_MS)
    return () => {
      unsubscribe()
      clearInterval(timer)
    }
  }, [reload])

  return { context: value, checking: slowReads > 0, error, setError, reload }
}
