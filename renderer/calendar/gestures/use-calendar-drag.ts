import { useCallback, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import type { CalendarEntry, EventInput } from '#shared/records/calendar.ts'
import type { CalendarTask } from '#shared/records/item-list.ts'
import { sameTiming } from '#shared/schedule/days.ts'
import { failureText } from '../../ui/ipc-error.ts'
import { key } from '../entries/entry.ts'
import { taskKey } from '../entries/task-entry.ts'
import type { CalendarModel } from '../model/calendar-model.ts'
import { canMove } from '../model/move-queue.ts'
import { zoneOf } from '../model/state.ts'
import { DragOverlay } from './drag-overlay.ts'
import { grabOf, placeEntry, placementHint, placeTask } from './placement.ts'
import { type Point, type Press, usePointerGesture } from './pointer-gesture.ts'
import { dropCell, placeIn } from './viewport.ts'

/** The distance in pixels within which a dragged task of the list is still at its row. */
const SLIP = 24

/** Drags an entry, or a task from the list, to another time or day. A change of `context` cancels the drag. */
export function useCalendarDrag(model: CalendarModel, context: string) {
  const gesture = usePointerGesture(`${context} ${canMove(model.state)}`)
  const [sourceId, setSourceId] = useState<string | null>(null)

  const start = useCallback(
    (press: Press, entry: CalendarEntry | null, item: CalendarTask | null) => {
      if (!canMove(model.state, entry)) return
      const zone = zoneOf(model.state)
      const source = press.currentTarget
      const pressed = { x: press.clientX, y: press.clientY }
      const box = source.getBoundingClientRect()
      const from = dropCell(source)
      const grab = grabOf(entry, from && placeIn(from, pressed.y), zone)
      // In a narrow window, the task list is hidden during the drag, and a click that slips would end on the grid.
      let hasLeft = entry !== null
      let overlay: DragOverlay

      function landingAt({ x, y }: Point): {
        landing: { cell: HTMLElement; input: EventInput } | null
        hint: string
      } {
        hasLeft ||= Math.hypot(x - pressed.x, y - pressed.y) > SLIP
        const cell = hasLeft && dropCell(document.elementFromPoint(x, y))
        if (!cell) return { landing: null, hint: t('useCalendarDrag.cannotDropHereEscToCancel') }
        try {
          const place = placeIn(cell, y)
          const input = entry ? placeEntry(entry, grab, place, zone) : placeTask(item!, place, zone)
          return { landing: { cell, input }, hint: placementHint(input, zone) }
        } catch (failure) {
          return { landing: null, hint: failureText(failure) }
        }
      }

      gesture.start(press, {
        onActivate() {
          overlay = new DragOverlay(
            (entry ?? item!).title,
            source.style.getPropertyValue('--c'),
            box,
            pressed,
          )
          setSourceId(entry ? key(entry) : taskKey(item!))
        },
        onFrame(pointer) {
          const { landing, hint } = landingAt(pointer)
          overlay.paint(pointer, landing, hint, zone)
          return landing ? 'grabbing' : 'not-allowed'
        },
        onRelease(pointer) {
          const input = landingAt(pointer).landing?.input
          if (input && !(entry && sameTiming(entry, input))) model.moves.gesture(entry, item, input)
        },
        onEnd() {
          overlay.remove()
          setSourceId(null)
        },
      })
    },
    [model, gesture],
  )
  return { sourceId, start, gesture }
}
