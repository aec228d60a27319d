import { type MouseEvent, useMemo } from 'react'
import { t } from '#shared/language/translate.ts'
import type { CalendarEntry } from '#shared/records/calendar.ts'
import { viewDays } from '../entries/days.ts'
import type { GridActions } from '../grid/grid-props.ts'
import type { CalendarModel } from '../model/calendar-model.ts'
import { canMove } from '../model/move-queue.ts'
import { anyWritable, type CalendarState, readContext } from '../model/state.ts'
import type { GestureSteps } from './pointer-gesture.ts'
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
      startDrag(press, entry) {
        if (waitsForDraft(model.state, entry)) drag.gesture.start(press, refusal(model))
        else drag.start(press, entry, model.editor.taskOf(entry))
      },
      startTaskDrag: (press, task) => drag.start(press, null, task),
      startResize(press, entry) {
        if (waitsForDraft(model.state, entry)) resize.gesture.start(press, refusal(model))
        else resize.start(press, entry)
      },
      startCreate: create.start,
      add: (day, minute) => anyWritable(model.state) && model.editor.openNew(day, minute),
      showDay: day => model.changeView('day', day),
      focusSlot: focusedSlot => model.set({ focusedSlot }),
    }),
    [model, drag.start, drag.gesture, resize.start, resize.gesture, create.start],
  )

  function suppressClick(click: MouseEvent): void {
    for (const { gesture } of [drag, create, resize]) gesture.suppressClick(click)
  }
  return { actions, dragged: drag.sourceId, suppressClick }
}

/** Whether only the editor's unsaved changes keep an entry from being moved. */
const waitsForDraft = (state: CalendarState, entry: CalendarEntry) =>
  !canMove(state, entry) && canMove({ ...state, editor: null, nextEditor: null }, entry)

/** A gesture that moves nothing, and says why. */
const refusal = (model: CalendarModel): GestureSteps => ({
  onActivate: () => model.refuse(t('calendarView.saveOrCancelTheEventDraft')),
  onFrame: () => 'not-allowed',
  onRelease() {},
  onEnd() {},
})
