import { beforeEach, expect, test } from 'vitest'
import { openTestVesks, type TestVesks } from '#main/vesks/testing.ts'
import { RHYTHM_PRESETS, type Rhythm, type RhythmInput } from '#shared/records/rhythm.ts'

let here: TestVesks
let session: string
beforeEach(async () => {
  here = await openTestVesks()
  const { id } = await here.workspaces.create('논문')
  session = (await here.sessions.start(id)).session.id
})

const sprint: RhythmInput = {
  name: '스프린트',
  beats: [{ name: '작업', minutes: 10, rest: false }],
  repeat: false,
  advance: 'manual',
}
const save = async (input: RhythmInput) => {
  const saved = await here.rhythm.save(null, input, null)
  return saved.ok ? saved.set! : expect.unreachable()
}

test('a rhythm runs during the session, beat by beat, until it is stopped', async () => {
  expect(await here.rhythm.current()).toEqual({ run: null, lastId: 'preset:pomodoro' })
  const startedAt = here.pass(1)
  const set = RHYTHM_PRESETS[1]!
  const first = { sessionId: session, set, startedAt, beat: { index: 0, startedAt } }
  expect(await here.rhythm.start(session, set.id)).toEqual({ run: first, lastId: set.id })

  const second = { ...first, beat: { index: 1, startedAt: here.pass(52) } }
  expect(await here.rhythm.change(first, false)).toEqual({ run: second, lastId: set.id })
  await expect(here.rhythm.change(first, false)).rejects.toThrow('다른 창에서 리듬이 바뀌었습니다')
  const wrapped = { ...first, beat: { index: 0, startedAt: here.pass(10) } }
  expect(await here.rhythm.change(second, false)).toEqual({ run: wrapped, lastId: set.id })
  // A stop is accepted even if the caller saw an earlier beat.
  expect(await here.rhythm.change(first, true)).toEqual({ run: null, lastId: set.id })
  await expect(here.rhythm.change(first, true)).rejects.toThrow('다른 창에서 리듬이 바뀌었습니다')
})

test('a set without repetition ends after its last beat; one that the clock advances can’t be advanced by hand', async () => {
  const { id } = await save(sprint)
  const { run } = await here.rhythm.start(session, id)
  expect(await here.rhythm.change(run!, false)).toEqual({ run: null, lastId: id })

  const auto = await save({ ...sprint, advance: 'auto' })
  const started = await here.rhythm.start(session, auto.id)
  expect(started.run).toMatchObject({ set: auto, beat: null })
  await expect(here.rhythm.change(started.run!, false)).rejects.toThrow('직접 넘기는 리듬에서만')
})

test('a run continues after its set is deleted, but ends with its session', async () => {
  const set = await save(sprint)
  const { run } = await here.rhythm.start(session, set.id)
  await here.rhythm.remove(set.id, set)
  expect(await here.rhythm.current()).toEqual({ run, lastId: 'preset:pomodoro' })
  await expect(here.rhythm.start(session, set.id)).rejects.toThrow('리듬을 찾을 수 없습니다')

  // The state after device sync when the session was ended on another device.
  await here.db.execute("UPDATE sessions SET status = 'completed', stopped_at = started_at")
  expect(await here.rhythm.current()).toMatchObject({ run: null })
  for (const ended of [session, undefined as never]) {
    await expect(here.rhythm.start(ended, 'preset:50-10')).rejects.toThrow('이 세션은 이미 종료되었습니다')
  }
  expect(await here.rows('kv')).not.toContainEqual(expect.objectContaining({ key: 'rhythm.run' }))
})

test('a damaged run is reported, can be replaced, and ends with the session', async () => {
  const damage = () => here.db.execute("INSERT INTO kv (key, value) VALUES ('rhythm.run', '{')")
  await damage()
  await expect(here.rhythm.current()).rejects.toThrow('실행 중인 리듬을 읽지 못했습니다')
  await here.rhythm.start(session, 'preset:50-10')
  await here.db.execute("UPDATE kv SET value = json_set(value, '$.beat.index', 2) WHERE key = 'rhythm.run'")
  await expect(here.rhythm.current()).rejects.toThrow('실행 중인 박자를 읽지 못했습니다')
  const { run } = await here.rhythm.start(session, 'preset:50-10')
  await here.rhythm.change(run!, true)
  await damage()
  await here.sessions.stop(session, '')
  expect(await here.rhythm.current()).toMatchObject({ run: null })
})

test('a set is saved only if it hasn’t changed since its editor was opened', async () => {
  const set = await save({ ...sprint, name: ' 스프린트 ', extra: 1 } as RhythmInput)
  expect(set).toEqual({ id: expect.any(String), ...sprint })
  const longer = { ...sprint, name: '긴 스프린트' }
  expect(await here.rhythm.save(set.id, longer, { ...set, name: '스프린트 ' })).toEqual({
    ...{ ok: true, set: { id: set.id, ...longer } },
  })
  const current: Rhythm = { id: set.id, ...longer }
  expect(await here.rhythm.save(set.id, sprint, set)).toEqual({ ok: false, current })
  expect(await here.rhythm.remove(set.id, set)).toEqual({ ok: false, current })
  expect(await here.rhythm.list()).toEqual([...RHYTHM_PRESETS, current])

  expect(await here.rhythm.remove(set.id, current)).toEqual({ ok: true, set: null })
  expect(await here.rhythm.save(set.id, sprint, current)).toEqual({ ok: false, current: null })
  const preset = RHYTHM_PRESETS[0]!
  await expect(here.rhythm.save(preset.id, sprint, preset)).rejects.toThrow('프리셋은 복제해서 수정하세요')
  await expect(here.rhythm.remove(preset.id, preset)).rejects.toThrow('내 리듬만 삭제할 수 있습니다')
})

const beat = sprint.beats[0]!
test.each<[string, unknown]>([
  ['no beats', { beats: [] }],
  ['65 beats', { beats: Array(65).fill(beat) }],
  ['no time', { beats: [{ ...beat, minutes: 0 }] }],
  ['more than a day', { beats: [{ ...beat, minutes: 1441 }] }],
  ['half a minute', { beats: [{ ...beat, minutes: 2.5 }] }],
  ['a blank name', { name: ' ' }],
  ['a name too long by a blank', { name: `${'a'.repeat(120)} ` }],
  ['another way to advance', { advance: 'later' }],
])('a set is refused: %s', async (_, change) => {
  await expect(here.rhythm.save(null, { ...sprint, ...(change as object) }, null)).rejects.toThrow(
    '이름은 1~120자, 박자는 1~64개, 시간은 1~1440분의 정수로 입력하세요',
  )
  expect(await here.rows('rhythms')).toEqual([])
})

test('a set with beats that only a newer version knows doesn’t hide the others, and can be deleted', async () => {
  const [newer, other] = [await save(sprint), await save({ ...sprint, name: '산책' })]
  await here.db.execute('UPDATE rhythms SET beats = ? WHERE id = ?', [
    '[{"name":"작업","until":"noon"}]',
    newer.id,
  ])
  const listed = await here.rhythm.list()
  for (const set of [{ ...newer, beats: [] }, other]) expect(listed).toContainEqual(set)
  await expect(here.rhythm.start(session, newer.id)).rejects.toThrow('1~64')
  expect(await here.rhythm.remove(newer.id, { ...newer, beats: [] })).toMatchObject({ ok: true })
})
