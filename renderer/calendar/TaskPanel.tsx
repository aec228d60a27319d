import { memo, type Ref } from 'react'
import { t } from '#shared/language/translate.ts'
import type { CalendarTask } from '#shared/records/item-list.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import { classes } from '../ui/classes.ts'
import { Icon } from '../ui/Icon.tsx'
import { taskLabel } from '../view/notes.ts'
import { taskKey } from './entries/task-entry.ts'
import type { GridActions } from './grid/grid-props.ts'
import type { CalendarModel } from './model/calendar-model.ts'
import { visibleTasks } from './model/compose.ts'
import type { CalendarState } from './model/state.ts'
import type { PageProps } from './page-props.ts'
import { useBatches } from './use-batches.tsx'

interface TaskPanelProps extends PageProps {
  ref: Ref<HTMLDivElement>
  workspaces: WorkspaceView[]
  compact: boolean
  dragged: string | null
  actions: GridActions
}

/** The open tasks that still need a time. They can be dragged onto the grid or opened in the editor. */
export function TaskPanel({ ref, model, state, workspaces, compact, dragged, actions }: TaskPanelProps) {
  const waiting = visibleTasks(state).filter(task => !task.done && !(task.dueDate && task.startTime))
  const query = state.taskQuery.toLowerCase()
  const veskNames = new Map(workspaces.map(({ id, name }) => [id, name]))
  const found = waiting.filter(task => taskLabel(task).toLowerCase().includes(query))
  const highlighted = found.findIndex(({ id }) => id === state.highlight)
  const { count, remaining } = useBatches(found.length, query, highlighted + 1)

  return (
    <>
      <header>
        <h2>{t('calendarView.tasksToSchedule')}</h2>
        <button
          type="button"
          className="icon-btn"
          aria-label={t('calendarView.closeTaskList')}
          onClick={() => closeTaskPanel(model)}
        >
          <Icon name="close" />
        </button>
      </header>
      <div className="cal-task-filter">
        <p className="sum">{caption(state, compact)}</p>
        <input
          className="field"
          aria-label={t('calendarView.findTasks')}
          placeholder={t('calendarView.findTasks')}
          value={state.taskQuery}
          onChange={({ target }) => model.set({ taskQuery: target.value })}
        />
      </div>
      <div ref={ref} className="cal-tasks">
        {found.slice(0, count).map(task => (
          <TaskRow
            key={task.id}
            task={task}
            vesk={veskNames.get(task.workspaceId ?? '') ?? t('common.noVesk')}
            marks={classes({
              'is-focused': task.id === state.highlight,
              'is-dragged': taskKey(task) === dragged,
            })}
            model={model}
            actions={actions}
          />
        ))}
        {remaining}
        {waiting.length === 0 && state.unscheduledRead && (
          <p className="empty">{t('calendarView.noTasksToSchedule')}</p>
        )}
      </div>
    </>
  )
}

/** Closes the panel. If the focus was in it, its button gets the focus. */
export function closeTaskPanel(model: CalendarModel): void {
  const hadFocus = document.activeElement?.closest('.cal-panel')
  model.set({ tasksOpen: false })
  if (hadFocus) document.querySelector<HTMLElement>('[data-tasks-toggle]')?.focus()
}

interface TaskRowProps {
  task: CalendarTask
  vesk: string
  marks: string
  model: CalendarModel
  actions: GridActions
}

const TaskRow = memo(function TaskRow({ task, vesk, marks, model, actions }: TaskRowProps) {
  return (
    <button
      type="button"
      className={`cal-task ${marks}`}
      data-key={taskKey(task)}
      onPointerDown={press => actions.startTaskDrag(press, task)}
      onClick={() => model.editor.openTask(task)}
    >
      <Icon name="open" className="s16" />
      <span className="grow">
        {taskLabel(task)}
        <small>{task.dueDate ? `${vesk} · ${task.dueDate}` : vesk}</small>
      </span>
    </button>
  )
})

function caption({ searching, view }: CalendarState, compact: boolean): string {
  if (searching || compact) return t('calendarView.selectATaskToSetItsDateAndTime')
  return t(
    view === 'month'
      ? 'calendarView.dragATaskOntoADateOrSelectIt'
      : 'calendarView.dragATaskOntoTheCalendarOrSelectIt',
  )
}
