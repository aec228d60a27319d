import { useCallback } from 'react'
import { createSpan, minuteTime, PIXELS_PER_MINUTE } from '../entries/days.ts'
import type { CalendarModel } from '../model/calendar-model.ts'
import { anyWritable } from '../model/state.ts'
import { type Press, usePointerGesture } from './pointer-gesture.ts'
import { dropCell, minuteIn } from './viewport.ts'

/** Draws a new event in a day column. A change of `context` cancels it. */
export function useCalendarCreate(model: CalendarModel, context: string) {
  const gesture = usePointerGesture(`${context} ${anyWritable(model.state)}`)

  const start = useCallback(
    (press: Press, day: string) => {
      const column = dropCell(press.currentTarget)
      if (!column || !anyWritable(model.state)) return
      const anchor = minuteIn(column, press.clientY)
      const spanTo = (y: number) => createSpan(anchor, minuteIn(column, y))
      const preview = Object.assign(document.createElement('div'), { className: 'cal-drawn' })

      gesture.start(press, {
        vertical: true,
        onActivate: () => column.append(preview),
        onFrame({ y }) {
          const { start, end } = spanTo(y)
          const times = `${minuteTime(start)} – ${minuteTime(end)}`
          if (preview.textContent !== times) {
            preview.textContent = times
            preview.style.top = `${start * PIXELS_PER_MINUTE}px`
            preview.style.height = `${(end - start) * PIXELS_PER_MINUTE}px`
          }
          return 'ns-resize'
        },
        onRelease({ y }) {
          const { start, end } = spanTo(y)
          // Keep the outline until the editor opens, which waits for a write in progress.
          column.append(preview)
          model.editor.openNew(day, start, end).finally(() => preview.remove())
        },
        onEnd: () => preview.remove(),
      })
    },
    [model, gesture],
  )
  return { start, gesture }
}
