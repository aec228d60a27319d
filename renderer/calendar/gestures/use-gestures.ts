import { type MouseEvent, useMemo, useRef } from 'react'
import { viewDays } from '../entries/days.ts'
import type { GridActions } from '../grid/grid-props.ts'
import type { CalendarModel } from '../model/calendar-model.ts'
import { anyWritable, readContext } from '../model/state.ts'
import { useCalendarCreate } from './use-calendar-create.ts'
import { useCalendarDrag } from './use-calendar-drag.ts'
import { useCalendarResize } from './use-calendar-resize.ts'

/** The three pointer gestures, and what the grids do on a press or a click. `actions` keeps its identity. */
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

  // The first click of a double click may open or close the editor, or change the view. The second would then hit
  // whatever has moved under the pointer: another day's slot, or a button of the editor.
  const layoutAtFirstClick = useRef('')
  function ignoreSecondClick(mouse: MouseEvent): void {
    const layout = `${model.state.view} ${model.state.editor?.requestId}`
    if (mouse.detail === 1) layoutAtFirstClick.current = layout
    else if (mouse.detail > 1 && layout !== layoutAtFirstClick.current) {
      mouse.preventDefault()
      mouse.stopPropagation()
    }
  }

  function suppressClick(click: MouseEvent): void {
    ignoreSecondClick(click)
    for (const { gesture } of [drag, create, resize]) gesture.suppressClick(click)
  }
  return { actions, dragged: drag.sourceId, suppressClick, ignoreSecondClick }
}
