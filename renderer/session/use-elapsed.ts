import { useEffect, useState } from 'react'

/** Milliseconds since an instant by this device's clock, counted every second; 0 without one. */
export function useElapsed(startedAt: string | null | undefined): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!startedAt) return
    setNow(Date.now())
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [startedAt])
  return startedAt ? Math.max(0, now - Date.parse(startedAt)) : 0
}
