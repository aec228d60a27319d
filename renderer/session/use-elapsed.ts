import { useEffect, useState } from 'react'

/**
 * The time since an instant, by the clock of the device: read again at each full second, and at once when the
 * window comes back into sight. Before the instant it is 0, and so it is without one.
 */
export function useElapsed(startedAt: string | null | undefined): number {
  const [now, setNow] = useState(Date.now)

  useEffect(() => {
    if (!startedAt) return
    const start = Date.parse(startedAt)
    let timer: ReturnType<typeof setTimeout>
    const read = () => {
      clearTimeout(timer)
      const clock = Date.now()
      setNow(clock)
      timer = setTimeout(read, 1000 - (Math.abs(clock - start) % 1000))
    }
    read()
    document.addEventListener('visibilitychange', read)
    window.addEventListener('focus', read)
    return () => {
      clearTimeout(timer)
      document.removeEventListener('visibilitychange', read)
      window.removeEventListener('focus', read)
    }
  }, [startedAt])

  return startedAt ? Math.max(0, now - Date.parse(startedAt)) : 0
}
