import { t } from '#shared/language/translate.ts'
import type { ItemSummary } from '#shared/records/item-list.ts'
import type { Section } from '#shared/records/section.ts'
import type { TaskState } from '#shared/records/task-state.ts'
import type { Workspace } from '#shared/records/workspace.ts'
import { boardColumns, type ColumnId } from './date-board.ts'
import { kanbanColumns } from './kanban.ts'
import { listOrder } from './task-order.ts'
import type { TaskViewConfig } from './task-view.ts'
import type { TaskStatus } from './vocabulary.ts'

/** One group of a list. Its id also identifies the add field at its end. */
export interface ListGroup {
  id: string
  /** Null for a group without a heading. */
  label: string | null
  items: ItemSummary[]
  section?: Section
  /** The vesk of the group's items; null in a group for items without a vesk. */
  workspaceId?: string | null
  status?: TaskStatus
}

/** The order of periods in a list. The date board has "someday" first. */
export const PERIOD_ORDER: ColumnId[] = ['today', 'week', 'month', 'year', 'someday']

type Sort = TaskViewConfig['sort']

export function listGroups(
  items: readonly ItemSummary[],
  grouping: TaskViewConfig['group'],
  workspaces: readonly Workspace[],
  now = new Date(),
  sections: readonly Section[] = [],
  where = 'all',
  sort: Sort = 'schedule',
  states: readonly TaskState[] = [],
): ListGroup[] {
  switch (grouping) {
    case 'none':
      return [{ id: 'list', label: null, items: listOrder(items, sort) }]
    case 'status':
      return statusGroups(items, workspaces, where, sort, states)
    case 'section':
      return sectionGroups(items, workspaces, sections, where, sort)
    case 'period':
      return periodGroups(items, now, sort)
    case 'vesk':
      return veskGroups(listOrder(items, sort), workspaces).filter(group => group.items.length > 0)
  }
}

function statusGroups(
  items: readonly ItemSummary[],
  workspaces: readonly Workspace[],
  where: string,
  sort: Sort,
  states: readonly TaskState[],
): ListGroup[] {
  const workspace = workspaces.find(({ id }) => id === where)
  const columns = kanbanColumns(items, sort, workspace ? { workspace, states } : 'all', states)
  return columns.map(({ id, label, items, status }) => ({ id: `kanban:${id}`, label, items, status }))
}

function periodGroups(items: readonly ItemSummary[], now: Date, sort: Sort): ListGroup[] {
  const columns = boardColumns(items, now)
  return PERIOD_ORDER.flatMap(id => {
    const column = columns.find(column => column.id === id)
    if (!column || column.items.length === 0) return []
    const ordered = sort === 'schedule' ? column.items : listOrder(column.items, sort)
    return [{ id: `period:${id}`, label: column.label, items: ordered }]
  })
}

/** A group for each vesk, in the given order, and one for items without a vesk. */
export function veskGroups(ordered: readonly ItemSummary[], workspaces: readonly Workspace[]): ListGroup[] {
  const { byVesk, loose } = divide(ordered, workspaces)
  return [
    ...workspaces.map(({ id, name }) => ({
      id: `vesk:${id}`,
      label: name,
      items: byVesk.get(id) ?? [],
      workspaceId: id,
    })),
    { id: 'vesk:none', label: t('common.noVesk'), items: loose, workspaceId: null },
  ]
}

function sectionGroups(
  items: readonly ItemSummary[],
  workspaces: readonly Workspace[],
  sections: readonly Section[],
  where: string,
  sort: Sort,
): ListGroup[] {
  const { byVesk, loose } = divide(listOrder(items, sort), workspaces)
  const groups = workspaces
    .filter(({ id }) => where === 'all' || where === id)
    .flatMap(workspace => {
      const own = sections.filter(section => section.workspaceId === workspace.id)
      return sectionsOfVesk(workspace, own, byVesk.get(workspace.id) ?? [], where)
    })
  if (loose.length === 0 && where !== 'none') return groups
  return [...groups, { id: 'section-none:none', label: t('common.noVesk'), items: loose, workspaceId: null }]
}

function sectionsOfVesk(
  { id, name }: Workspace,
  sections: readonly Section[],
  items: readonly ItemSummary[],
  where: string,
): ListGroup[] {
  const label = (section: string) => (where === 'all' ? `${name} · ${section}` : section)
  const known = new Set(sections.map(section => section.id))
  const bySection = Map.groupBy(items, ({ sectionId }) =>
    sectionId !== null && known.has(sectionId) ? sectionId : null,
  )
  const groups: ListGroup[] = sections.map(section => ({
    id: `section:${section.id}`,
    label: label(section.name),
    items: bySection.get(section.id) ?? [],
    section,
    workspaceId: id,
  }))
  const unfiled = bySection.get(null) ?? []
  if (unfiled.length === 0 && where !== id) return groups
  return [
    ...groups,
    { id: `section-none:${id}`, label: label(t('common.unclassified')), items: unfiled, workspaceId: id },
  ]
}

/** Items by vesk. Those without a vesk, or with one that isn't given, are `loose`. */
function divide(items: readonly ItemSummary[], workspaces: readonly Workspace[]) {
  const known = new Set(workspaces.map(({ id }) => id))
  const byVesk = Map.groupBy(items, ({ workspaceId }) =>
    workspaceId !== null && known.has(workspaceId) ? workspaceId : null,
  )
  return { byVesk, loose: byVesk.get(null) ?? [] }
}
