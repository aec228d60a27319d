import { refusal } from '#shared/language/refusal.ts'
import { isCanonicalInstant, isUuid } from '#shared/records/reading.ts'
import type { Timebox, TimeboxInput } from '#shared/records/timebox.ts'
import type { ItemCore } from './item-core.ts'

/** The timeboxes of one task, or of all. */
export const listTimeboxes = (core: ItemCore, itemId?: string): Promise<Timebox[]> =>
  core.items.listPlanned(itemId)

/** Creates or moves a timebox of a one-off task; a request sent twice creates one. */
export async function saveTimebox(core: ItemCore, input: TimeboxInput): Promise<Timebox> {
  if (!isUuid(input?.id)) throw refusal('theTimeboxIsInvalid')
  const { id, itemId, start, end, seen } = input
  validateTimebox(start, end)
  const item = await core.mustGet(itemId)
  if (item.kind !== 'task' || item.recur !== null) throw refusal('onlyNonRecurringTasksCanHaveTimeboxes')

  const stored = await core.items.getTimebox(id)
  if (stored && (stored.deletedAt || stored.itemId !== itemId)) {
    throw refusal('theTimeboxWasDeletedOrBelongsToAnotherTask')
  }
  if (stored && seen === null && sameTimes(stored, input)) return stored
  if (stored ? !sameTimes(stored, seen) : seen !== null) {
    throw refusal('theTimeboxChangedElsewhereReviewItBeforeTryingAgain')
  }

  const at = core.stamp()
  const block: Timebox = {
    id,
    itemId,
    start,
    end,
    createdAt: stored?.createdAt ?? at,
    updatedAt: at,
    deletedAt: null,
  }
  await core.items.putTimebox(block)
  return block
}

/** The row stays: the calendar needs it to find the event to delete. */
export async function removeTimebox(core: ItemCore, id: string, seen: Times): Promise<void> {
  const block = await core.items.getTimebox(id)
  if (!block || block.deletedAt) throw refusal('theTimeboxWasDeleted')
  if (!sameTimes(block, seen)) throw refusal('theTimeboxChangedElsewhereReviewItBeforeTryingAgain')
  const at = core.stamp()
  await core.items.putTimebox({ ...block, updatedAt: at, deletedAt: at })
}

type Times = Pick<Timebox, 'start' | 'end'>

const sameTimes = (block: Times, seen: Times | null) => seen?.start === block.start && seen.end === block.end

function validateTimebox(start: string, end: string): void {
  if (!isBlockTime(start) || !isBlockTime(end)) throw refusal('timeboxTimes')
  if (end <= start) throw refusal('timeboxEnd')
}

/** Times are compared as text, so their years need four digits. */
const isBlockTime = (value: unknown) => isCanonicalInstant(value) && /^(?!0000)\d{4}-/.test(value)
