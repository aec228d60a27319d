import { refusal } from '#shared/language/refusal.ts'
import { fieldsOf, isInstant } from '#shared/records/reading.ts'
import { type RhythmInput, type RhythmRun, readRhythm, restoreRhythm } from '#shared/records/rhythm.ts'

/** Reads the stored run; refuses a beat that isn't in its set. */
export function readRun(value: unknown): RhythmRun {
  const { sessionId, set, startedAt, beat } = fieldsOf(value)
  const { id } = fieldsOf(set)
  if (typeof sessionId !== 'string' || !sessionId || typeof id !== 'string' || !isInstant(startedAt)) {
    throw refusal('couldNotReadTheActiveRhythm')
  }
  const rhythm = { id, ...readRhythm(set) }
  return { sessionId, set: rhythm, startedAt, beat: readBeat(beat, rhythm) }
}

/** Whether two sets are equal apart from their ids. */
export const sameRhythm = (a: RhythmInput, b: RhythmInput): boolean =>
  JSON.stringify(restoreRhythm(a)) === JSON.stringify(restoreRhythm(b))

function readBeat(beat: unknown, { advance, beats }: RhythmInput): RhythmRun['beat'] {
  if (advance === 'auto' && beat === null) return null
  const { index, startedAt } = fieldsOf(beat)
  const inside = Number.isInteger(index) && Number(index) >= 0 && Number(index) < beats.length
  if (advance === 'auto' || !inside || !isInstant(startedAt)) throw refusal('couldNotReadTheCurrentBeat')
  return { index: Number(index), startedAt }
}
