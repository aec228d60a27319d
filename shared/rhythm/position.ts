import { refusal } from '#shared/language/refusal.ts'
import type { RhythmRun } from '#shared/records/rhythm.ts'

/** The state of a running rhythm at one moment. Times are in milliseconds. */
export interface RhythmPosition {
  index: number
  /** When the current beat began. */
  startedAt: number
  remainingMs: number
  overrunMs: number
  /** The current beat's time is used up. */
  expired: boolean
  /** The last beat is over, in a set that the clock advances. */
  ended: boolean
}

/** The position is computed from the stored start and the wall clock, so sleep and restarts don't change it. */
export function positionAt(run: RhythmRun, now: number): RhythmPosition {
  const { beats, repeat, advance } = run.set
  const lengths = beats.map(({ minutes }) => minutes * 60_000)
  let index = run.beat?.index ?? 0
  let startedAt = Date.parse(run.beat?.startedAt ?? run.startedAt)
  let elapsed = Math.max(0, now - startedAt)
  const length = () => lengths[index] ?? 0

  if (advance === 'auto') {
    if (repeat) {
      const cycle = lengths.reduce((sum, beat) => sum + beat, 0)
      const inCycle = elapsed % cycle
      startedAt += elapsed - inCycle
      elapsed = inCycle
    }
    while (index < beats.length - 1 && elapsed >= length()) {
      elapsed -= length()
      startedAt += length()
      index += 1
    }
  }
  const left = length() - elapsed
  return {
    index,
    startedAt,
    remainingMs: Math.max(0, left),
    overrunMs: Math.max(0, -left),
    expired: left <= 0,
    ended: advance === 'auto' && !repeat && left <= 0,
  }
}

/** The run after the user has gone to the next beat; null after the last one. */
export function next(run: RhythmRun, now: number): RhythmRun | null {
  const { beats, repeat, advance } = run.set
  if (!run.beat || advance !== 'manual') throw refusal('youCanAdvanceOnlyAManualRhythm')
  const index = run.beat.index + 1
  if (index === beats.length && !repeat) return null
  return { ...run, beat: { index: index % beats.length, startedAt: new Date(now).toISOString() } }
}
