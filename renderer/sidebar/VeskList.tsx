import type { Group } from '#shared/records/group.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import { Icon } from '../ui/Icon.tsx'
import { homeOf, UNGROUPED, type VeskDrag } from './use-vesk-drag.ts'

interface VeskListProps {
  workspaces: WorkspaceView[]
  groups: Group[]
  selectedId: string | null
  onSelect: (id: string) => void
  /** Null while vesks can't be moved. */
  drag: VeskDrag | null
}

/** All vesks by group. They can be dragged to another group. */
export function VeskList({ workspaces, groups, selectedId, onSelect, drag }: VeskListProps) {
  const look = (id: string) => ({
    'aria-current': id === selectedId ? ('page' as const) : undefined,
    onClick: () => onSelect(id),
  })
  const rowClass = (id: string, more = '') => `side-row ${id === selectedId ? 'is-on' : ''} ${more}`

  const vesks = (home: string) =>
    workspaces
      .filter(workspace => homeOf(workspace, groups) === home)
      .map(workspace => (
        <li key={workspace.id} {...(home === UNGROUPED && drag?.zone(UNGROUPED))}>
          <button
            type="button"
            className={rowClass(workspace.id, home === UNGROUPED ? '' : 'under')}
            {...look(workspace.id)}
            {...drag?.row(workspace)}
          >
            <span className="cut">{workspace.name}</span>
          </button>
        </li>
      ))

  return (
    <ul>
      {groups.map(({ id, name }) => (
        <li key={id} className={drag?.mark(id)} {...drag?.zone(id)}>
          <button type="button" className={rowClass(id)} {...look(id)}>
            <Icon name="list" />
            <span className="cut">{name}</span>
          </button>
          <ul>{vesks(id)}</ul>
        </li>
      ))}
      {vesks(UNGROUPED)}
    </ul>
  )
}
