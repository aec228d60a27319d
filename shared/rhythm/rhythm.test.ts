import { expect, test } from 'vitest'
import { type Beat, RHYTHM_PRESETS, type Rhythm, type RhythmRun } from '#shared/records/rhythm.ts'
import { bellFor, formatElapsed, localizeRhythm, rhythmLabel, summarize } from './labels.ts'
import { positionAt } from './position.ts'

const START = Date.parse('2026-03-02T09:00:00.000Z')
const startedAt = new Date(START).toISOString()
const minutes = (count: number) => count * 60_000

const beat = (name: string, length: number, rest = false): Beat => ({ name, minutes: length, rest })
const run = (advance: Rhythm['advance'], repeat: boolean, beats: Beat[]): RhythmRun => ({
  sessionId: 'session',
  set: { id: 'set', name: 'set', beats, repeat, advance },
  startedAt,
  beat: advance === 'manual' ? { index: 0, startedAt } : null,
})
const short = [beat('하나', 1), beat('둘', 2)]
const once = run('auto', false, short)
const again = run('auto', true, short)
const manual = run('manual', true, [beat('작업', 25)])

test.each<[string, RhythmRun, number, object, string]>([
  ['before its start', once, -1, { index: 0, remainingMs: minutes(1) }, '하나 · 1:00 남음'],
  ['in its first beat', once, 0.5, { index: 0, remainingMs: 30_000 }, '하나 · 0:30 남음'],
  ['at a boundary', once, 1, { index: 1, startedAt: START + minutes(1) }, '둘 · 2:00 남음'],
  ['run through', once, 3, { index: 1, overrunMs: 0, expired: true, ended: true }, '둘 끝'],
  ['long over', once, 5, { index: 1, overrunMs: minutes(2), ended: true }, '둘 끝'],
  ['in a later round', again, 7.5, { index: 1, startedAt: START + minutes(7) }, '둘 · 1:30 남음'],
  ['at a new round', again, 6, { index: 0, remainingMs: minutes(1), ended: false }, '하나 · 1:00 남음'],
  ['run over by hand', manual, 26, { index: 0, overrunMs: minutes(1), ended: false }, '작업 · 1:00 넘김'],
])('a rhythm %s', (_, given, after, position, label) => {
  const at = positionAt(given, START + minutes(after))
  expect(at).toMatchObject(position)
  expect(rhythmLabel(given, at, 'ko', true)).toBe(label)
})

test('times are short and count a started second as left', () => {
  expect([0, 61_000, 3_599_999, 3_661_000].map(formatElapsed)).toEqual(['0:00', '1:01', '59:59', '1:01:01'])
  const label = (ms: number) => rhythmLabel(manual, positionAt(manual, START + ms), 'en-US')
  expect([minutes(24) + 999, minutes(24) + 1000, minutes(26) + 5000].map(label)).toEqual([
    ...['작업 · 1:00 left', '작업 · 0:59 left', '작업 +1:05'],
  ])
})

test('the bell rings once for each beat that ends or begins', () => {
  const rings = (given: RhythmRun, until: number) => {
    const moments = Array.from({ length: until * 4 + 1 }, (_, quarter) => {
      const now = START + minutes(quarter / 4)
      return { run: given, position: positionAt(given, now) }
    })
    return moments.flatMap((moment, index) => {
      const text = bellFor(moments[index - 1] ?? null, moment)
      return text ? [`${index / 4}: ${text}`] : []
    })
  }
  expect(rings(once, 5)).toEqual(['1: 둘 2분', '3: 둘 2분 끝'])
  expect(rings(again, 6)).toEqual(['1: 둘 2분', '3: 하나 1분', '4: 둘 2분', '6: 하나 1분'])
  expect(rings(run('auto', true, [beat('하나', 1)]), 2)).toEqual(['1: 하나 1분', '2: 하나 1분'])
  expect(rings(manual, 30)).toEqual(['25: 작업 25분 끝'])

  const restarted = { ...manual, startedAt: new Date(START + 1).toISOString() }
  const expired = { run: restarted, position: positionAt(restarted, START + minutes(25)) }
  expect(bellFor({ run: manual, position: positionAt(manual, START) }, expired)).toBeNull()
})

test('sets are summarised in one line', () => {
  expect(RHYTHM_PRESETS.map(set => summarize(set))).toEqual([
    '25분 4번, 사이 쉼 5분, 긴 쉼 15분 · 한 세트 2시간 10분',
    '작업 50분 · 쉼 10분 · 한 세트 1시간',
    '작업 90분 · 쉼 20분 · 한 세트 1시간 50분',
  ])
  const uneven = [beat('작업', 25), beat('쉼', 5, true), beat('작업', 30), beat('쉼', 5, true)]
  expect(summarize({ beats: uneven })).toBe('작업 25분 · 쉼 5분 · 작업 30분 · 쉼 5분 · 한 세트 1시간 5분')
  expect(summarize({ beats: [] })).toBe('')
})

test('only built-in sets are translated', () => {
  const [pomodoro, fifty] = RHYTHM_PRESETS.map(set => localizeRhythm(set, 'en-US'))
  expect(pomodoro).toMatchObject({
    name: 'Pomodoro 25/5',
    beats: { 0: { name: 'Work' }, 1: { name: 'Rest' } },
  })
  expect(fifty).toMatchObject({ name: '50/10', beats: [{ name: 'Work' }, { name: 'Rest' }] })
  const copy = { ...RHYTHM_PRESETS[0]!, id: 'mine' }
  expect(localizeRhythm(copy, 'en-US')).toEqual(copy)
})
