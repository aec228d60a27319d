import { refusal } from '#shared/language/refusal.ts'
import { UNTITLED } from './item.ts'
import { fieldsOf } from './reading.ts'

export interface Beat {
  name: string
  minutes: number
  rest: boolean
}

/** A set of beats: timed work and breaks beside a session. */
export interface Rhythm {
  id: string
  name: string
  beats: Beat[]
  /** Starts again after the last beat. */
  repeat: boolean
  /** Whether the user or the clock moves on to the next beat. */
  advance: 'manual' | 'auto'
}

export type RhythmInput = Omit<Rhythm, 'id'>

/** The rhythm running beside this device's session, with its own copy of the set. */
export interface RhythmRun {
  sessionId: string
  set: Rhythm
  startedAt: string
  /** The user's current beat; null when the clock advances the set. */
  beat: { index: number; startedAt: string } | null
}

export interface CurrentRhythm {
  run: RhythmRun | null
  /** The set that was started last; the next start offers it first. */
  lastId: string
}

/** `ok` false: the set has changed since the caller saw it; `current` is its current version. */
export type RhythmSaveResult = { ok: true; set: Rhythm | null } | { ok: false; current: Rhythm | null }

const work = (minutes: number): Beat => ({ name: '작업', minutes, rest: false })
const rest = (minutes: number): Beat => ({ name: '쉼', minutes, rest: true })
const preset = (id: string, name: string, beats: Beat[]): Rhythm => ({
  id: `preset:${id}`,
  name,
  beats,
  repeat: true,
  advance: 'manual',
})

/** Stored runs keep these Korean names; `localizeRhythm` translates them for display. */
export const RHYTHM_PRESETS: readonly Rhythm[] = [
  preset('pomodoro', '뽀모도로 25/5', [
    ...[work(25), rest(5), work(25), rest(5)],
    ...[work(25), rest(5), work(25), rest(15)],
  ]),
  preset('50-10', '50/10', [work(50), rest(10)]),
  preset('90-20', '90/20', [work(90), rest(20)]),
]

/** Checks a set from outside, trims its names and drops unknown keys. */
export function readRhythm(value: unknown): RhythmInput {
  const { name, beats, repeat, advance } = fieldsOf(value)
  if (
    !isName(name) ||
    typeof repeat !== 'boolean' ||
    (advance !== 'manual' && advance !== 'auto') ||
    !Array.isArray(beats) ||
    beats.length < 1 ||
    beats.length > 64
  ) {
    throw unreadable()
  }
  return { name: name.trim(), beats: beats.map(readBeat), repeat, advance }
}

/** A stored set, without the beats that a newer version wrote and this one can't read. */
export function restoreRhythm(value: unknown): RhythmInput {
  const { name, beats, repeat, advance } = fieldsOf(value)
  return {
    name: isName(name) ? name.trim() : UNTITLED,
    beats: Array.isArray(beats) ? beats.filter(isBeat).map(readBeat) : [],
    repeat: repeat === true,
    advance: advance === 'auto' ? 'auto' : 'manual',
  }
}

function isBeat(value: unknown): boolean {
  const { name, minutes, rest } = fieldsOf(value)
  const whole = typeof minutes === 'number' && Number.isInteger(minutes) && minutes >= 1 && minutes <= 1440
  return isName(name) && whole && typeof rest === 'boolean'
}

function readBeat(value: unknown): Beat {
  if (!isBeat(value)) throw unreadable()
  const { name, minutes, rest } = value as Beat
  return { name: name.trim(), minutes, rest }
}

const isName = (name: unknown): name is string =>
  typeof name === 'string' && name.trim() !== '' && name.length <= 120

const unreadable = () => refusal('useNamesOf1120Characters164Beats')
