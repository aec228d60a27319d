import { createContext, type ReactNode, useContext, useEffect, useState } from 'react'
import { formatElapsed } from '#shared/rhythm/labels.ts'

const Now = createContext(0)

interface SessionClockProps {
  /** The start of the running session. Without one, the clock stands still. */
  startedAt: string | undefined
  children: ReactNode
}

/** The only clock of a window. Each second, only the components inside that read it render again, in one frame. */
export const SessionClock = ({ startedAt, children }: SessionClockProps) => (
  <Now value={useClock(startedAt)}>{children}</Now>
)

/** The current time, updated every second. */
export const useNow = (): number => useContext(Now)

/** The milliseconds since `startedAt`, updated every second; 0 if it is in the future. */
export const useElapsed = (startedAt: string): number => Math.max(0, useNow() - Date.parse(startedAt))

export const Elapsed = ({ startedAt }: { startedAt: string }) => formatElapsed(useElapsed(startedAt))

/** The current time, updated at each full second after `startedAt`, and when the window is shown or focused. */
function useClock(startedAt: string | undefined): number {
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
