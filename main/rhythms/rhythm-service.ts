import { randomUUID } from 'node:crypto'
import { type Clock, systemClock } from '#main/clock.ts'
import { SqliteKvRepo } from '#main/database/kv.ts'
import type { Queryable } from '#main/database/queryable.ts'
import { refusal } from '#shared/language/refusal.ts'
import { parseJson } from '#shared/records/reading.ts'
import {
  type CurrentRhythm,
  RHYTHM_PRESETS,
  type Rhythm,
  type RhythmInput,
  type RhythmRun,
  type RhythmSaveResult,
  readRhythm,
  restoreRhythm,
} from '#shared/records/rhythm.ts'
import { next } from '#shared/rhythm/position.ts'
import { readRun, sameRhythm } from './rhythm-reader.ts'

const RUN = 'rhythm.run'
const LAST = 'rhythm.last'

export interface RhythmServiceDeps {
  db: Queryable
  deviceId: string
  clock?: Clock
}

/** The rhythm sets, and the one running beside this device's session. */
export class RhythmService {
  private readonly db: Queryable
  private readonly deviceId: string
  private readonly clock: Clock
  private readonly kv: SqliteKvRepo

  constructor({ db, deviceId, clock = systemClock }: RhythmServiceDeps) {
    this.db = db
    this.deviceId = deviceId
    this.clock = clock
    this.kv = new SqliteKvRepo(db)
  }

  /** The built-in sets, then the user's own. */
  async list(): Promise<Rhythm[]> {
    const rows = await this.db.getAll<{
      id: string
      name: string
      beats: string
      repeat: number
      advance: string
    }>(
      `SELECT id, name, beats, repeat, advance FROM rhythms
        WHERE deleted_at IS NULL ORDER BY sort_order, created_at, id`,
    )
    const own = rows.map(({ id, beats, repeat, ...row }) => ({
      id,
      ...restoreRhythm({ ...row, beats: parseJson(beats), repeat: repeat === 1 }),
    }))
    return [...RHYTHM_PRESETS, ...own]
  }

  current(): Promise<CurrentRhythm> {
    return this.db.transaction(async () => {
      // Without a session, no run is left, not even an unreadable one.
      const session = await this.active()
      let run = session ? await this.storedRun() : null
      if (!run || run.sessionId !== session) {
        await this.kv.del(RUN)
        run = null
      }
      const last = await this.kv.get(LAST)
      const known = (await this.list()).some(({ id }) => id === last)
      return { run, lastId: last !== null && known ? last : 'preset:pomodoro' }
    })
  }

  start(sessionId: string, setId: string): Promise<CurrentRhythm> {
    return this.db.transaction(async () => {
      if (!sessionId || sessionId !== (await this.active())) throw refusal('thisSessionHasAlreadyEnded')
      const set = (await this.list()).find(({ id }) => id === setId)
      if (!set) throw refusal('couldNotFindTheRhythm')
      readRhythm(set)
      const startedAt = this.now()
      await this.store({
        sessionId,
        set,
        startedAt,
        beat: set.advance === 'manual' ? { index: 0, startedAt } : null,
      })
      await this.kv.set(LAST, setId)
      return this.current()
    })
  }

  /** Ends the run that the caller saw, or advances it to its next beat. */
  change(seen: RhythmRun, stop: boolean): Promise<CurrentRhythm> {
    return this.db.transaction(async () => {
      const { run } = await this.current()
      if (!run || !isSeen(run, seen, stop)) throw refusal('theRhythmChangedInAnotherWindowCheckTheCurrent')
      const changed = stop ? null : next(run, this.clock.now().getTime())
      if (changed) await this.store(changed)
      else await this.kv.del(RUN)
      return this.current()
    })
  }

  /** Saves a new set (`id` null), or changes the set if it is still as the caller saw it. */
  async save(id: string | null, input: RhythmInput, seen: Rhythm | null): Promise<RhythmSaveResult> {
    const rhythm = readRhythm(input)
    return this.db.transaction(async () => {
      if (id !== null && !isOwn(id)) throw refusal('duplicateAPresetToEditIt')
      const at = this.now()
      const columns = [rhythm.name, JSON.stringify(rhythm.beats), rhythm.repeat ? 1 : 0, rhythm.advance]
      if (id === null) {
        const set = { id: randomUUID(), ...rhythm }
        await this.db.execute(
          `INSERT INTO rhythms (id, name, beats, repeat, advance, created_at, updated_at)
           VALUES (?, ?, ?, ?, ?, ?, ?)`,
          [set.id, ...columns, at, at],
        )
        return { ok: true, set }
      }
      const current = await this.find(id)
      if (!current || !seen || !sameRhythm(current, seen)) return { ok: false, current }
      await this.db.execute(
        'UPDATE rhythms SET name = ?, beats = ?, repeat = ?, advance = ?, updated_at = ? WHERE id = ?',
        [...columns, at, id],
      )
      return { ok: true, set: { id, ...rhythm } }
    })
  }

  remove(id: string, seen: Rhythm): Promise<RhythmSaveResult> {
    return this.db.transaction(async () => {
      if (!isOwn(id)) throw refusal('onlyYourOwnRhythmsCanBeDeleted')
      const current = await this.find(id)
      if (!current || !seen || !sameRhythm(current, seen)) return { ok: false, current }
      const at = this.now()
      await this.db.execute('UPDATE rhythms SET deleted_at = ?, updated_at = ? WHERE id = ?', [at, at, id])
      return { ok: true, set: null }
    })
  }

  private async active(): Promise<string | undefined> {
    const row = await this.db.getOptional<{ id: string }>(
      `SELECT id FROM sessions WHERE status = 'active' AND origin_device_id = ? ORDER BY started_at LIMIT 1`,
      [this.deviceId],
    )
    return row?.id
  }

  private async storedRun(): Promise<RhythmRun | null> {
    const text = await this.kv.get(RUN)
    return text === null ? null : readRun(parseJson(text))
  }

  private store({ sessionId, set, startedAt, beat }: RhythmRun): Promise<void> {
    return this.kv.set(RUN, JSON.stringify({ sessionId, set, startedAt, beat }))
  }

  private async find(id: string): Promise<Rhythm | null> {
    return (await this.list()).find(set => set.id === id) ?? null
  }

  private now(): string {
    return this.clock.now().toISOString()
  }
}

const isOwn = (id: unknown): boolean => typeof id === 'string' && id !== '' && !id.startsWith('preset:')

/** To stop, the caller must have seen the same run; to advance, also the same beat. */
const isSeen = (run: RhythmRun, seen: RhythmRun | null, stop: boolean): boolean =>
  seen?.sessionId === run.sessionId &&
  seen.startedAt === run.startedAt &&
  (stop || (seen.beat?.index === run.beat?.index && seen.beat?.startedAt === run.beat?.startedAt))
