import { translate } from '#shared/language/translate.ts'
import { type Beat, RHYTHM_PRESETS, type Rhythm, type RhythmRun } from '#shared/records/rhythm.ts'
import type { RhythmPosition } from './position.ts'

/** The current beat's name, with its remaining time or the time since it was over. */
export function rhythmLabel(
  run: RhythmRun,
  position: RhythmPosition,
  language: unknown = 'ko',
  long = false,
): string {
  const name = beatAt(run, position).name
  if (position.ended) return translate(language, 'rhythm.finished', { name })
  if (position.expired) {
    const time = formatElapsed(position.overrunMs)
    return long ? translate(language, 'rhythm.overrun', { name, time }) : `${name} +${time}`
  }
  // A started second counts as left, so that a beat begins with its full time.
  const time = formatElapsed(Math.ceil(position.remainingMs / 1000) * 1000)
  return translate(language, 'rhythm.remaining', { name, time })
}

/** 61000 gives 1:01, 3661000 gives 1:01:01. */
export function formatElapsed(ms: number): string {
  const total = Math.floor(ms / 1000)
  const hours = Math.floor(total / 3600)
  const minutes = Math.floor((total % 3600) / 60)
  const two = (part: number) => String(part).padStart(2, '0')
  return hours > 0 ? `${hours}:${two(minutes)}:${two(total % 60)}` : `${minutes}:${two(total % 60)}`
}

/** A built-in set with its names in the given language; sets of the user stay as they are. */
export function localizeRhythm(set: Rhythm, language: unknown = 'ko'): Rhythm {
  if (!RHYTHM_PRESETS.some(({ id }) => id === set.id)) return set
  const beatName = ({ name }: Beat) => {
    if (name === '작업') return translate(language, 'rhythm.work')
    return name === '쉼' ? translate(language, 'rhythm.rest') : name
  }
  return {
    ...set,
    name: set.id === 'preset:pomodoro' ? translate(language, 'rhythm.pomodoro') : set.name,
    beats: set.beats.map(beat => ({ ...beat, name: beatName(beat) })),
  }
}

export interface RhythmMoment {
  run: RhythmRun
  position: RhythmPosition
}

/** The notification when a beat has ended or the next one has begun since `previous`; null when there is none. */
export function bellFor(
  previous: RhythmMoment | null,
  current: RhythmMoment,
  language: unknown = 'ko',
): string | null {
  const { run, position } = current
  if (previous?.run.sessionId !== run.sessionId || previous.run.startedAt !== run.startedAt) return null
  const before = previous.position
  const sameBeat = before.index === position.index && before.startedAt === position.startedAt
  const label = beatMinutes(beatAt(run, position), language)
  const finished = () => translate(language, 'rhythm.finished', { name: label })

  if (run.set.advance === 'manual') {
    return sameBeat && !before.expired && position.expired ? finished() : null
  }
  if (position.ended) return before.ended ? null : finished()
  return position.startedAt > before.startedAt ? label : null
}

/** A set in one line, for choosing it. */
export function summarize(set: Pick<Rhythm, 'beats'>, language: unknown = 'ko'): string {
  const { beats } = set
  if (beats.length === 0) return ''
  const total = beats.reduce((sum, { minutes }) => sum + minutes, 0)
  const duration = [
    total >= 60 && translate(language, 'rhythm.hours', { hours: Math.floor(total / 60) }),
    total % 60 !== 0 && translate(language, 'rhythm.minutes', { minutes: total % 60 }),
  ]
  return translate(language, 'rhythm.perSet', {
    parts: alternating(beats, language) ?? beats.map(beat => beatMinutes(beat, language)).join(' · '),
    duration: duration.filter(Boolean).join(' '),
  })
}

/** Alternating work and breaks, all of equal length except for a long last break. */
function alternating(beats: Beat[], language: unknown): string | null {
  const [work, pause] = beats
  const last = beats.at(-1)
  if (!work || !pause || !last || beats.length < 4 || beats.length % 2 !== 0) return null
  const like = (beat: Beat, model: Beat) => beat.minutes === model.minutes && beat.name === model.name
  const regular = beats.every((beat, index) =>
    index % 2 === 0
      ? !beat.rest && like(beat, work)
      : beat.rest && (index === beats.length - 1 || like(beat, pause)),
  )
  if (!regular) return null
  return translate(language, 'rhythm.alternating', {
    count: beats.length / 2,
    work: work.minutes,
    rest: pause.minutes,
    longRest: last.minutes,
  })
}

const beatMinutes = ({ name, minutes }: Beat, language: unknown): string =>
  translate(language, 'rhythm.beatMinutes', { name, minutes })

const beatAt = (run: RhythmRun, { index }: RhythmPosition): Beat => run.set.beats[index]!
