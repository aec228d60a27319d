import { resumeContext } from '#main/ai/resume-context.ts'
import { ensureDeviceId } from '#main/database/device-id.ts'
import { openTestAccount } from '#main/sync/testing.ts'
import { SqliteTaskStateRepo } from '#main/task-states/task-state-repository.ts'
import { type Amounts, fillLivedIn } from '#tests/support/lived-in.ts'
import { type BenchRow, median } from './row.ts'

/**
 * The resume panel's read for a vesk with all data of three years, compared with one that has just enough to
 * fill the panel.
 */
export async function benchResume(): Promise<BenchRow[]> {
  await using lived = await openVesk({})
  await using young = await openVesk({ open: 10, finished: 1, sessions: 3 })
  const [measured, floor]: [number[], number[]] = [[], []]
  for (let round = 0; round < 41; round++) {
    measured.push(await lived.timeRead())
    floor.push(await young.timeRead())
  }
  return [
    {
      name: 'resume panel after 5,000 sessions',
      measured: median(measured),
      floor: median(floor),
      budget: 1.5,
    },
  ]
}

async function openVesk(amounts: Amounts) {
  const { db, end } = await openTestAccount()
  await fillLivedIn(db, { ...amounts, vesks: 1 })
  const vesk = await db.getOptional<{ id: string }>('SELECT id FROM workspaces')
  const deviceId = await ensureDeviceId(db)
  const states = new SqliteTaskStateRepo(db, () => true)
  return {
    async timeRead() {
      const started = performance.now()
      await resumeContext(db, deviceId, vesk!.id, states, Date.now())
      return performance.now() - started
    },
    [Symbol.asyncDispose]: end,
  }
}
