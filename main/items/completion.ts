import { dateKey } from '#shared/dates/date-key.ts'
import { nextDue, parseRecur } from '#shared/dates/recur.ts'
import { refusal } from '#shared/language/refusal.ts'
import { type Item, type RoomList, STATUS_SEEN, type StatusChange } from '#shared/records/item.ts'
import { isText } from '#shared/records/reading.ts'
import { completionId } from './completion-id.ts'
import { type ItemCore, repeats } from './item-core.ts'

/**
 * Toggles the checkbox, unless it is already as `wanted`: a row can be clicked before it shows another window's change.
 * A note is never done. A repeating task is never unchecked: its next date is already set.
 */
export async function toggle(core: ItemCore, id: string, wanted?: boolean): Promise<RoomList> {
  const item = await core.mustGet(id)
  const { done } = core.view(item)
  if (item.kind === 'note' || done === wanted) return core.roomOf(item)
  if (!done) {
    await complete(core, item)
  } else if (!repeats(item)) {
    await uncomplete(core, item, await core.normalizedState(item.kind, item.workspaceId, item.stateId))
  }
  return core.roomOf(item)
}

/** Moves a task to to-do, to one of its vesk's states, or to done. */
export async function setStatus(core: ItemCore, id: string, change: StatusChange): Promise<Item> {
  if (!validStatusChange(change)) throw refusal('theTaskStatusIsInvalid')
  const { to, seen } = change
  const item = await core.mustGet(id)
  if (item.kind !== 'task') throw refusal('notesDoNotHaveATaskStatus')
  const shown = core.view(item)
  if (STATUS_SEEN.some(field => (seen[field] ?? null) !== shown[field])) {
    throw refusal('theTaskStatusChangedReviewItBeforeTryingAgain')
  }

  if (to.kind === 'done') {
    if (!shown.done) await complete(core, item)
  } else {
    const stateId = await core.validState('task', item.workspaceId, to.kind === 'state' ? to.id : null)
    if (!shown.done) {
      if (stateId !== item.stateId) await core.write(item, { stateId })
    } else if (repeats(item)) {
      throw refusal('todaySCompletionOfARecurringTaskCannotBe')
    } else {
      await uncomplete(core, item, stateId)
    }
  }
  return core.view(await core.mustGet(id))
}

export function validStatusChange(input: unknown): input is StatusChange {
  const { to, seen } = (input ?? {}) as Partial<StatusChange>
  if (typeof to !== 'object' || to === null || typeof seen !== 'object' || seen === null) return false
  return (
    (to.kind === 'todo' || to.kind === 'done' || (to.kind === 'state' && isText(to.id) && to.id !== '')) &&
    (seen.kind === 'task' || seen.kind === 'note') &&
    typeof seen.done === 'boolean' &&
    [seen.workspaceId, seen.stateId, seen.completedAt, seen.recur, seen.dueDate].every(
      value => value === null || isText(value),
    )
  )
}

async function complete(core: ItemCore, item: Item): Promise<void> {
  await core.states()
  const now = core.stamp()
  const today = core.today()
  const rule = parseRecur(item.recur)
  if (rule) {
    const due = item.dueDate ?? today
    const from = rule.kind === 'after' || due < today ? today : due
    const dueDate = nextDue(rule, from)
    await core.items.update({ ...item, completedAt: now, dueDate, stateId: null, updatedAt: now })
  } else {
    await core.items.update({ ...item, done: true, completedAt: now, updatedAt: now })
  }
  await core.items.addCompletion({
    id: completionId(item.id, today),
    itemId: item.id,
    completedAt: now,
    round: today,
  })
}

/** Reopens a one-off task in the given state, and deletes the completion that closed it. */
async function uncomplete(core: ItemCore, item: Item, stateId: string | null): Promise<void> {
  const round = item.completedAt ? dateKey(new Date(item.completedAt)) : core.today()
  await core.items.update({ ...item, done: false, completedAt: null, stateId, updatedAt: core.stamp() })
  await core.items.removeCompletion(item.id, round)
}
