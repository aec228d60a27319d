import { t } from '#shared/language/translate.ts'
import type { ItemSummary } from '#shared/records/item-list.ts'
import type { Tag } from '#shared/records/tag.ts'
import type { TaskState } from '#shared/records/task-state.ts'
import type { NoteViewConfig } from '../view/note-view.ts'
import { noteShown, taskShown } from '../view/shown.ts'
import type { TaskViewConfig } from '../view/task-view.ts'
import type { CountBadge } from './NavSection.tsx'

interface Counted {
  items: readonly ItemSummary[]
  states: readonly TaskState[]
  tags: readonly Tag[]
  today: Date
}

/** Counts the items of views, and caches each count. Create a new one when the lists change. */
export function createCounts({ items, states, tags, today }: Counted) {
  const tasks = items.filter(({ kind }) => kind === 'task')
  const notes = items.filter(({ kind }) => kind === 'note')
  const known = new Map<string, CountBadge>()
  const once = (question: unknown[], count: () => CountBadge): CountBadge => {
    const key = JSON.stringify(question)
    const badge = known.get(key) ?? count()
    known.set(key, badge)
    return badge
  }
  return {
    /** A view's open tasks, or the done ones if it shows only those. */
    task(view: TaskViewConfig): CountBadge {
      const { layout, where, range, status, priority, tag } = view
      return once(['task', where, layout === 'board' ? 'all' : range, status, priority, tag], () => {
        const shown = taskShown(tasks, view, today, where, states, tags)
        const done = status === 'done'
        const value = shown.filter(item => item.done === done).length
        return { value, label: t(done ? 'itemsView.doneCount' : 'itemsView.openCount', { count: value }) }
      })
    },
    note(view: NoteViewConfig): CountBadge {
      return once(['note', view.where, view.tag], () => {
        const value = noteShown(notes, view, view.where, tags).length
        return { value, label: t('itemsView.noteCount', { count: value }) }
      })
    },
  }
}

export type Counts = ReturnType<typeof createCounts>
