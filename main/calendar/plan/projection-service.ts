import { SerialQueue } from '#shared/serial-queue.ts'
import { NOTHING, type ProjectionResult, type TaskProjection } from '../ledger/ledger.ts'
import { endsSweep, runAtOnce, SweepOver, type Turn } from '../ledger/turn.ts'
import type { ProjectionClient } from './plan-client.ts'
import { project } from './project.ts'
import type { MarkedItem, ProjectionRepo, TouchedTimebox } from './projection-repository.ts'
import { itemSpec, sameProjection, signatureOf, timeboxKey } from './projection-spec.ts'

export interface ProjectionServiceDeps {
  projections: ProjectionRepo
  client: ProjectionClient
  transaction<Result>(work: () => Promise<Result>): Promise<Result>
  turn?: Turn
}

type Outcome = keyof ProjectionResult

/** A first sweep may take an hour. Edits made meanwhile are written with the next batch, not at the end. */
const BATCH = 50

/**
 * Keeps an event in the plan calendar for each dated task and each timebox. Rows that fail, or are edited
 * during their request, stay marked in the database for the next sweep.
 */
export class ProjectionService implements TaskProjection {
  private readonly deps: ProjectionServiceDeps
  /** One sweep at a time: two could each create an event for the same task. */
  private readonly queue = new SerialQueue()

  constructor(deps: ProjectionServiceDeps) {
    this.deps = deps
  }

  sweep(): Promise<ProjectionResult> {
    return this.queue.run(() => this.runOnce())
  }

  async pendingCount(): Promise<number> {
    const { projections } = this.deps
    const timeboxes = await projections.listTouchedTimeboxes()
    return (await projections.countMarkedItems()) + timeboxes.filter(({ changed }) => changed).length
  }

  private async runOnce(): Promise<ProjectionResult> {
    const { projections, turn = runAtOnce } = this.deps
    const result = { ...NOTHING }
    const tried = new Set<string>()
    for (let isWhole = false; !isWhole; ) {
      const items = (await projections.listMarkedItems()).filter(({ id }) => !tried.has(id))
      const timeboxes = (await projections.listTouchedTimeboxes()).filter(({ id }) => !tried.has(id))
      isWhole = Math.max(items.length, timeboxes.length) <= BATCH
      const batch = [
        ...items.slice(0, BATCH).map(item => ({ id: item.id, work: () => this.projectItem(item) })),
        ...timeboxes
          .slice(0, BATCH)
          .map(timebox => ({ id: timebox.id, work: () => this.projectTimebox(timebox) })),
      ]
      for (const { id, work } of batch) {
        tried.add(id)
        try {
          const outcome = await turn(work)
          if (outcome) result[outcome]++
        } catch (error) {
          if (error instanceof SweepOver) return result
          result.failed++
          // The others would fail in the same way, perhaps each after a time-out.
          if (endsSweep(error)) return result
        }
      }
    }
    return result
  }

  private async projectItem(item: MarkedItem): Promise<Outcome> {
    const { client, projections, transaction } = this.deps
    const spec = itemSpec(item)
    const forget = () => projections.setItemEvent(item.id, null, true)
    const eventId = await project(client, item.id, spec, item.calendarEventId, forget)
    await transaction(async () => {
      const current = await projections.getMarkedItem(item.id)
      if (current) await projections.setItemEvent(item.id, eventId, !sameProjection(current, item))
    })
    return spec ? 'projected' : 'withdrawn'
  }

  /** Null when the event needed no change. */
  private async projectTimebox(timebox: TouchedTimebox): Promise<Outcome | null> {
    if (!timebox.changed) {
      await this.settleTimebox(timebox, timebox.calendarEventId)
      return null
    }
    const { client, projections } = this.deps
    const { id, spec, calendarEventId } = timebox
    // If the answer is lost, the event may or may not have changed. With its old signature, a timebox moved
    // back to its former time would count as up to date.
    await projections.setTimeboxEvent(id, calendarEventId, null, true)
    const forget = () => projections.setTimeboxEvent(id, null, null, true)
    await this.settleTimebox(timebox, await project(client, timeboxKey(id), spec, calendarEventId, forget))
    return spec ? 'projected' : 'withdrawn'
  }

  private settleTimebox({ id, spec }: TouchedTimebox, eventId: string | null): Promise<void> {
    const { projections, transaction } = this.deps
    const signature = signatureOf(spec)
    return transaction(async () => {
      const current = await projections.getTouchedTimebox(id)
      if (!current) return
      await projections.setTimeboxEvent(id, eventId, signature, signatureOf(current.spec) !== signature)
    })
  }
}
