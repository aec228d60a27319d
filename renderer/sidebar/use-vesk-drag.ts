import { type DragEvent, useEffect, useState } from 'react'
import type { Group } from '#shared/records/group.ts'
import type { Workspace } from '#shared/records/workspace.ts'
import { useWrite } from '../ui/use-write.ts'

const VESK_DRAG = 'application/x-orvanel-vesk'

/** The zone for vesks without a group, or with a deleted one. */
export const UNGROUPED = 'ungrouped'

export const homeOf = ({ groupId }: Pick<Workspace, 'groupId'>, groups: readonly Group[]): string =>
  groups.find(({ id }) => id === groupId)?.id ?? UNGROUPED

export type VeskDrag = ReturnType<typeof useVeskDrag>

/** Drags a vesk of the sidebar into a group or out of it. Accepts only drags that started here. */
export function useVeskDrag(
  workspaces: readonly Workspace[],
  groups: readonly Group[],
  assign: (workspaceId: string, groupId: string | null) => Promise<unknown>,
) {
  const [carried, setCarried] = useState<{ id: string; from: string } | null>(null)
  const [over, setOver] = useState<string | null>(null)
  const { error, write } = useWrite()

  // If a reload moves or removes the row, the drag ends here, since the browser then fires no `dragend`.
  const current = carried && workspaces.find(({ id }) => id === carried.id)
  const isCarried = carried !== null && current !== undefined && homeOf(current!, groups) === carried.from
  const drag = isCarried ? carried : null

  useEffect(() => {
    if (!carried) return
    const end = () => {
      setCarried(null)
      setOver(null)
    }
    if (!isCarried) return end()
    window.addEventListener('dragend', end)
    window.addEventListener('drop', end)
    return () => {
      window.removeEventListener('dragend', end)
      window.removeEventListener('drop', end)
    }
  }, [carried, isCarried])

  return {
    error,
    /** The zone from which the vesk is dragged. */
    from: drag?.from ?? null,
    mark: (zone: string) => (drag && over === zone ? 'is-target' : ''),

    row: (workspace: Workspace) => ({
      draggable: true,
      'data-dragged': drag?.id === workspace.id || undefined,
      onDragStart(event: DragEvent) {
        event.dataTransfer.effectAllowed = 'move'
        event.dataTransfer.setData(VESK_DRAG, workspace.id)
        setCarried({ id: workspace.id, from: homeOf(workspace, groups) })
      },
    }),

    zone: (zone: string) => ({
      onDragOver(event: DragEvent) {
        if (!drag) return
        // Always handled, since the window accepts whatever isn't. The cursor shows whether a drop has an effect.
        event.preventDefault()
        event.stopPropagation()
        const takes = zone !== drag.from
        event.dataTransfer.dropEffect = takes ? 'move' : 'none'
        setOver(takes ? zone : null)
      },
      onDragLeave(event: DragEvent) {
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setOver(null)
      },
      onDrop(event: DragEvent) {
        if (!drag) return
        event.preventDefault()
        if (zone !== drag.from) write(() => assign(drag.id, zone === UNGROUPED ? null : zone))
      },
    }),
  }
}
