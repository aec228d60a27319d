import { memo, useMemo } from 'react'
import { addDays } from '#shared/dates/date-key.ts'
import { t } from '#shared/language/translate.ts'
import type { CalendarEntry } from '#shared/records/calendar.ts'
import { dayEntries } from '../entries/day-layout.ts'
import { minuteTime } from '../entries/days.ts'
import { key } from '../entries/entry.ts'
import { TimedBlock } from './EntryBlock.tsx'
import { blockProps, type GridActions, type Marking, moveSlotFocus } from './grid-props.ts'

const SLOTS = Array.from({ length: 48 }, (_, slot) => slot)
const SLOT_MINUTES = 30
const LONG_MINUTES = 120

interface SlotsProps {
  day: string
  tabStop: string | null
  actions: GridActions
}

/** The half-hour slots of a day. Only one slot of the grid is in the tab order; the arrow keys move between them. */
export const Slots = memo(function Slots({ day, tabStop, actions }: SlotsProps) {
  return SLOTS.map(slot => {
    const id = `${day}:${slot}`
    const minute = slot * SLOT_MINUTES
    return (
      <button
        type="button"
        key={slot}
        className="cal-slot"
        data-slot={id}
        tabIndex={id === tabStop ? 0 : -1}
        aria-label={t('calendarView.addEventOnAt', { day, time: minuteTime(minute) })}
        onFocus={() => actions.focusSlot(id)}
        onKeyDown={press => moveSlotFocus(press, (across, down) => `${addDays(day, across)}:${slot + down}`)}
        onPointerDown={press => actions.startCreate(press, day)}
        onClick={() => actions.add(day, minute)}
      />
    )
  })
})

interface BlocksProps {
  day: string
  entries: CalendarEntry[]
  marking: Marking
  dayWidth: number
  headHeight: number
}

/** The timed entries of a day. */
export const Blocks = memo(function Blocks({ day, entries, marking, dayWidth, headHeight }: BlocksProps) {
  const segments = useMemo(() => dayEntries(entries, day, marking.zone), [entries, day, marking.zone])
  return segments.map(segment => (
    <TimedBlock
      key={key(segment.entry)}
      day={day}
      {...segment}
      {...blockProps(segment.entry, marking)}
      dayWidth={dayWidth}
      stickyTop={segment.bottom - segment.top >= LONG_MINUTES ? headHeight + 2 : undefined}
    />
  ))
})
