import { t } from '#shared/language/translate.ts'
import type { Item } from '#shared/records/item.ts'

/** The label of the button that converts a task to a note or back. It names the properties that will be lost. */
export function convertLabel(item: Item, timeboxes: number): string {
  if (item.kind === 'note') return t('itemDetail.convertToTask')
  const { dueDate, horizon, startTime, recur, deadlineDate, priority } = item
  const scheduled = [dueDate, horizon, startTime, recur, deadlineDate].some(value => value !== null)
  if (scheduled || timeboxes > 0) {
    return t(
      priority ? 'itemDetail.convertToNoteClearScheduleAndPriority' : 'itemDetail.convertToNoteClearSchedule',
    )
  }
  return t(priority ? 'itemDetail.convertToNoteClearPriority' : 'itemDetail.convertToNote')
}
