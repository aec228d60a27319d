import { useEffect, useState } from 'react'

/** The time since an instant, by the clock of the device. Before the instant it is 0, and so it is without one. */
export function useElapsed(startedAt: string | null | undefined): number {
  const now = useClock(startedAt)
  return startedAt ? Math.max(0, now - Date.parse(startedAt)) : 0
}

/** The clock of the device: read at each full second after an instant, and at once when the window comes back. */
export function useClock(startedAt: string | null | undefined): number {
  const [reading, setReading] = useState(() => ({ startedAt, now: Date.now() }))
  if (reading.startedAt !== startedAt) setReading({ startedAt, now: Date.now() })

  // Each second is asked for after the last one was drawn. A timer that sets the next one itself runs only once a
  // minute in a window that lies behind others, as it does during a session, and the bell would be that late.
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
