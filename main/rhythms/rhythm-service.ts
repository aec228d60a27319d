import { type Clock, systemClock } from '#main/clock.ts'
import type { Queryable } from '#main/database/queryable.ts'
import { unfilled } from '#main/unfilled.ts'
import type {
  CurrentRhythm,
  Rhythm,
  RhythmInput,
  RhythmRun,
  RhythmSaveResult,
} from '#shared/records/rhythm.ts'

export interface RhythmServiceDeps {
  db: Queryable
  deviceId: string
  clock?: Clock
}

/** The user's rhythm sets, and the one running beside this device's session. */
export class RhythmService {
  private readonly deps: Required<RhythmServiceDeps>

  constructor(deps: RhythmServiceDeps) {
    this.deps = { clock: systemClock, ...deps }
  }

  async list(): Promise<Rhythm[]> {
    return unfilled(this.deps)
  }

  async current(): Promise<CurrentRhythm> {
    return unfilled()
  }

  async start(sessionId: string, setId: string): Promise<CurrentRhythm> {
    return unfilled(sessionId, setId)
  }

  /** Ends the run that the caller saw, or moves it on to its next beat. */
  async change(seen: RhythmRun, stop: boolean): Promise<CurrentRhythm> {
    return unfilled(seen, stop)
  }

  async save(id: string | null, input: RhythmInput, seen: Rhythm | null): Promise<RhythmSaveResult> {
    return unfilled(id, input, seen)
  }

  async remove(id: string, seen: Rhythm): Promise<RhythmSaveResult> {
    return unfilled(id, seen)
  }
}
