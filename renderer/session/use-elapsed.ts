import { useEffect, useState } from 'react'

/** The milliseconds since `startedAt`, updated every second; 0 without it, or if it is in the future. */
export function useElapsed(startedAt: string | null | undefined): number {
  const now = useClock(startedAt)
  return startedAt ? Math.max(0, now - Date.parse(startedAt)) : 0
}

/** The current time, updated at each full second after `startedAt`, and when the window is shown or focused. */
export function useClock(startedAt: string | null | undefined): number {
  const [reading, setReading] = useState(() => ({ startedAt, now: Date.now() }))
  if (reading.startedAt !== startedAt) setReading({ startedAt, now: Date.now() })

  // The next timer is set after the render. If timers set each other, the browser would run them only once a minute in
  // a covered window, as is usual during a session, and the notifications would be late.
  useEffect(() => {
    const { startedAt, now } = reading
    if (!startedAt) return
    const read = () => setReading({ startedAt, now: Date.now() })
    const drawing = Math.max(0, Date.now() - now)
    const timer = setTimeout(read, 1000 - (Math.abs(now - Date.parse(startedAt)) % 1000) - drawing)
    document.addEventListener('visibilitychange', read)
    window.addEventListener('focus', read)
    return () => {
      clearTimeout(timer)
      document.removeEventListener('visibilitychange', read)
      window.removeEventListener('focus', read)
    }
  }, [reading])

  return reading.now
}
