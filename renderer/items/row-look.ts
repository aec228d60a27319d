import { ROW_LINES } from '#shared/records/item-list.ts'
import { tagGroups } from '#shared/records/tag.ts'
import type { RowLook } from './ItemRow.tsx'
import { MoveHandle } from './MoveHandle.tsx'
import type { ItemsPageView } from './page-context.ts'

type Shown = Pick<
  ItemsPageView,
  'kind' | 'view' | 'noteView' | 'where' | 'workspaces' | 'states' | 'tags' | 'today'
>

/** What the rows of a page show: nothing that is clear from its layout, groups or filters. */
export function rowLook({ kind, view, noteView, where, workspaces, states, tags, today }: Shown): RowLook {
  const isTask = kind === 'task'
  const { layout, group } = view
  const isKanban = isTask && layout === 'kanban'
  const grouped = isTask ? group === 'vesk' || group === 'section' : noteView.group === 'vesk'
  const ofOneVesk = workspaces.some(({ id }) => id === where)
  return {
    vesks: new Map(workspaces.map(vesk => [vesk.id, vesk])),
    tags: tagGroups(tags),
    states,
    now: today,
    showVesk: (where === 'all' || where === 'none') && !grouped,
    showState: !(isKanban && group !== 'section' && ofOneVesk),
    previewLines: !isTask && noteView.layout === 'cards' ? ROW_LINES - 1 : 2,
    draggable: isTask && layout === 'board',
    ...(isKanban && { Handle: MoveHandle }),
  }
}
