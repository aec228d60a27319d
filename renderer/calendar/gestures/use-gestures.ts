import { type MouseEvent, useMemo } from 'react'
import { viewDays } from '../entries/days.ts'
import type { GridActions } from '../grid/grid-props.ts'
import type { CalendarModel } from '../model/calendar-model.ts'
import { anyWritable, readContext } from '../model/state.ts'
import { useCalendarCreate } from './use-calendar-create.ts'
import { useCalendarDrag } from './use-calendar-drag.ts'
import { useCalendarResize } from './use-calendar-resize.ts'

/** The three pointer gestures, and the grids' event handlers. `actions` is always the same object. */
export function useGestures(model: CalendarModel) {
  const { view, date } = model.state
  const context = JSON.stringify([readContext(model.state), view, viewDays(view, date)[0]])
  const drag = useCalendarDrag(model, context)
  const create = useCalendarCreate(model, context)
  const resize = useCalendarResize(model, context)

  const actions = useMemo<GridActions>(
    () => ({
      select: model.editor.selectEntry,
      startDrag: (press, entry) => drag.start(press, entry, model.editor.taskOf(entry)),
      startTaskDrag: (press, task) => drag.start(press, null, task),
      startResize: resize.start,
      startCreate: create.start,
      add: (day, minute) => anyWritable(model.state) && model.editor.openNew(day, minute),
      showDay: day => model.changeView('day', day),
      focusSlot: focusedSlot => model.set({ focusedSlot }),
    }),
    [model, drag.start, resize.start, create.start],
  )

  function suppressClick(click: MouseEvent): void {
    for (const { gesture } of [drag, create, resize]) gesture.suppressClick(click)
  }
  return { actions, dragged: drag.sourceId, suppressClick }
}
