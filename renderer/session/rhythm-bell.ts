import { useEffect, useRef } from 'react'
import { uiLocale } from '#shared/language/locale.ts'
import type { RhythmRun } from '#shared/records/rhythm.ts'
import { bellFor, type RhythmMoment } from '#shared/rhythm/labels.ts'
import { positionAt, type RhythmPosition } from '#shared/rhythm/position.ts'
import { displayRhythm } from '../view/rhythm.ts'

/** Where the rhythm stands, ringing for each beat that ends or begins while `armed`. */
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
    // A system without notifications stays silent; the label says the same.
  }
}
