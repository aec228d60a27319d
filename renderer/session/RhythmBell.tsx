import { useEffect, useRef } from 'react'
import { uiLocale } from '#shared/language/locale.ts'
import type { RhythmRun } from '#shared/records/rhythm.ts'
import { bellFor, type RhythmMoment } from '#shared/rhythm/labels.ts'
import { positionAt } from '#shared/rhythm/position.ts'
import { displayRhythm } from '../view/rhythm.ts'
import { useNow } from './clock.tsx'

/** Shows a notification when a beat starts or ends. Only one view at a time has it. */
export function RhythmBell({ run }: { run: RhythmRun }) {
  const now = useNow()
  const previous = useRef<RhythmMoment | null>(null)
  useEffect(() => {
    const moment = { run: { ...run, set: displayRhythm(run.set) }, position: positionAt(run, now) }
    const text = bellFor(previous.current, moment, uiLocale())
    previous.current = moment
    if (text) ring(text)
  }, [run, now])
  return null
}

function ring(text: string): void {
  try {
    new Notification(text)
  } catch {
    // Notifications may be unavailable. The rhythm's label shows the same.
  }
}
