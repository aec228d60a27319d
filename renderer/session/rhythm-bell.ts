import { useEffect, useRef } from 'react'
import { uiLocale } from '#shared/language/locale.ts'
import type { RhythmRun } from '#shared/records/rhythm.ts'
import { bellFor, type RhythmMoment } from '#shared/rhythm/labels.ts'
import { positionAt, type RhythmPosition } from '#shared/rhythm/position.ts'
import { displayRhythm } from '../view/rhythm.ts'

/** The current position in the rhythm. While `armed`, shows a notification when a beat starts or ends. */
export function useRhythmBell(run: RhythmRun | null, now: number, armed: boolean): RhythmPosition | null {
  const previous = useRef<RhythmMoment | null>(null)
  useEffect(() => {
    if (!run || !armed) {
      previous.current = null
      return
    }
    const moment = { run: { ...run, set: displayRhythm(run.set) }, position: positionAt(run, now) }
    const text = bellFor(previous.current, moment, uiLocale())
    previous.current = moment
    if (text) ring(text)
  }, [run, now, armed])
  return run && positionAt(run, now)
}

function ring(text: string): void {
  try {
    new Notification(text)
  } catch {
    // Notifications may be unavailable. The rhythm's label shows the same.
  }
}
