import { type DragEvent, type ReactNode, useMemo } from 'react'
import type { ItemSummary } from '#shared/records/item-list.ts'
import { hasMovedOn, SLIP_PX } from '../ui/pointer.ts'
import { boardColumns } from '../view/date-board.ts'
import type { ListGroup } from '../view/task-groups.ts'
import { listOrder } from '../view/task-order.ts'
import { statusLocked } from '../view/vocabulary.ts'
import { AddRow } from './AddRow.tsx'
import { Group } from './GroupList.tsx'
import { useItemsPage, useItemsState } from './page-context.ts'
import { Rows } from './Rows.tsx'

/** Columns from "someday" to "this year", between which tasks can be dragged. */
export function DateBoard({ shown }: { shown: ItemSummary[] }) {
  const { model, view, today } = useItemsPage()
  const sort = view.sort ?? 'schedule'
  const columns = useMemo(
    () =>
      boardColumns(shown, today).map(column =>
        sort === 'schedule' ? column : { ...column, items: listOrder(column.items, sort) },
      ),
    [shown, today, sort],
  )
  return (
    <div className="dboard">
      {columns.map(({ id, label, items }) => (
        <Column
          key={id}
          id={id}
          label={label}
          count={items.length}
          className={id === 'today' ? 'is-today' : ''}
          onTake={(task, drop) => model.moves.place(task, id, !hasMovedOn(drop, SLIP_PX))}
        >
          <Rows items={items} />
          <AddRow slot={`board:${id}`} />
        </Column>
      ))}
    </div>
  )
}

/** A column for each status, or for one vesk, for each of its states. */
export function StatusKanban({ groups }: { groups: ListGroup[] }) {
  const { model } = useItemsPage()
  return (
    <div className="dboard kanban">
      {groups.map(({ id, label, items, status }, index) => (
        <Column
          key={id}
          id={id}
          label={label ?? ''}
          count={items.length}
          accepts={dragged => {
            // A column without a status was deleted, and is only shown for the add field open in it.
            if (!status) return false
            const task = model.state.items.find(item => item.id === dragged.id)
            return !task || !statusLocked(task) || status === 'done'
          }}
          onTake={task => model.moves.setStatus(task, id.slice('kanban:'.length))}
        >
          <Rows items={items} />
          {status !== 'done' && <AddRow slot={id} group={{ label, index }} />}
        </Column>
      ))}
    </div>
  )
}

interface ColumnProps {
  id: string
  label: string
  count: number
  className?: string
  accepts?: (task: ItemSummary) => boolean
  onTake: (task: ItemSummary, drop: DragEvent) => void
  children: ReactNode
}

function Column({ id, label, count, className = '', accepts = () => true, onTake, children }: ColumnProps) {
  const { model } = useItemsPage()
  const { moves } = model
  const isTarget = useItemsState(model, state => state.dragging?.over === id)
  function onOver(event: DragEvent) {
    if (offer(event, model.state.dragging?.item, accepts)) moves.dragOver(id)
  }
  return (
    <section
      aria-label={label}
      className={`dcol ${className} ${isTarget ? 'is-target' : ''}`}
      onDragEnter={onOver}
      onDragOver={onOver}
      onDragLeave={event => {
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) moves.dragOut(id)
      }}
      onDrop={event => {
        event.preventDefault()
        const task = moves.takeDragged()
        if (task && accepts(task)) onTake(task, event)
      }}
    >
      <h2>
        <span>{label}</span> <span className="count">{count}</span>
      </h2>
      {children}
    </section>
  )
}

/** A column for each section. Tasks can't be dragged to another vesk. */
export function SectionKanban({ groups }: { groups: ListGroup[] }) {
  const { model } = useItemsPage()
  return (
    <div className="dboard kanban">
      {groups.map((group, index) => {
        const accepts = (task: ItemSummary) => task.workspaceId === group.workspaceId
        const sectionId = group.section?.id ?? null
        return (
          <Group
            key={group.id}
            group={group}
            index={index}
            className="dcol"
            target={{
              onDragOver: event => void offer(event, model.state.dragging?.item, accepts),
              onDrop: event => {
                event.preventDefault()
                const task = model.moves.takeDragged()
                if (task && accepts(task) && task.sectionId !== sectionId) {
                  model.moves.setSection(task, sectionId)
                }
              },
            }}
          />
        )
      })}
    </div>
  )
}

/** Shows by the cursor whether the column accepts the task. It never accepts one dragged from another page. */
function offer(
  event: DragEvent,
  task: ItemSummary | undefined,
  accepts: (task: ItemSummary) => boolean,
): boolean {
  const taken = task !== undefined && accepts(task)
  event.preventDefault()
  event.dataTransfer.dropEffect = taken ? 'move' : 'none'
  return taken
}
