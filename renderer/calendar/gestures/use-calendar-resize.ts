import { useCallback } from 'react'
import type { CalendarEntry } from '#shared/records/calendar.ts'
import { sameTiming } from '#shared/schedule/days.ts'
import { key } from '../entries/entry.ts'
import type { CalendarModel } from '../model/calendar-model.ts'
import { canMove } from '../model/move-queue.ts'
import { zoneOf } from '../model/state.ts'
import { resizedEnd } from './placement.ts'
import { type Press, usePointerGesture } from './pointer-gesture.ts'
import { dropCell, minuteIn } from './viewport.ts'

/** Resizes a block by its lower edge. A change of `context` cancels it. */
export function useCalendarResize(model: CalendarModel, context: string) {
  const gesture = usePointerGesture(`${context} ${canMove(model.state)}`)

  const start = useCallback(
    (press: Press, entry: CalendarEntry) => {
      const column = dropCell(press.currentTarget)
      if (!column || !canMove(model.state, entry)) return
      const item = model.editor.taskOf(entry)
      const pressed = minuteIn(column, press.clientY)
      const endAt = (y: number) =>
        resizedEnd(entry, minuteIn(column, y) - pressed, column.dataset.day!, zoneOf(model.state))

      gesture.start(press, {
        vertical: true,
        onFrame({ y }) {
          const end = endAt(y)
          if (end !== model.state.resize?.end) model.set({ resize: { key: key(entry), end } })
          return 'ns-resize'
        },
        onRelease({ y }) {
          const resized = { ...entry, end: endAt(y) }
          if (!sameTiming(entry, resized)) model.moves.gesture(entry, item, resized)
        },
        onEnd: () => model.set({ resize: null }),
      })
    },
    [model, gesture],
  )
  return { start, gesture }
}
