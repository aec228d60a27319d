import { type CSSProperties, memo } from 'react'
import { t } from '#shared/language/translate.ts'
import type { CalendarEntry } from '#shared/records/calendar.ts'
import { classes } from '../../ui/classes.ts'
import { Icon } from '../../ui/Icon.tsx'
import type { Segment } from '../entries/day-layout.ts'
import { PIXELS_PER_MINUTE } from '../entries/days.ts'
import { key, ownResponse, wallClockOf } from '../entries/entry.ts'
import { entryName, responseLabel, type SourceLook } from '../entries/labels.ts'
import { onTaskLayer } from '../entries/task-entry.ts'
import type { GridActions } from './grid-props.ts'

interface BlockProps {
  entry: CalendarEntry
  zone: string
  look: SourceLook
  /** Class names for selected, highlighted and dragged. */
  marks: string
  actions: GridActions
}

/** An entry on one line: in the all-day row, or in a month cell. */
export const LineBlock = memo(function LineBlock(props: BlockProps) {
  const { entry, zone } = props
  return (
    <button type="button" {...buttonProps(props, entry.allDay ? 'is-line' : 'is-line is-timed')}>
      {onTaskLayer(entry) && <Icon name="task" />}
      {!entry.allDay && <time>{wallClockOf(entry, zone).start.slice(11)}</time>}
      <span className="cut">{entry.title}</span>
      {entry.allDay && <Response entry={entry} />}
    </button>
  )
})

/** A timed entry in a day column. A low block shows only its title. */
export const TimedBlock = memo(function TimedBlock(props: BlockProps & Segment) {
  const { entry, zone, top, bottom, column, columns, actions } = props
  const height = (bottom - top) * PIXELS_PER_MINUTE
  const { start, end } = wallClockOf(entry, zone)
  const size = classes({
    'is-placed': true,
    'is-low': height < 32,
    'is-tall': height >= 44,
    'is-long': height >= 120,
  })
  const place = {
    top: top * PIXELS_PER_MINUTE,
    height,
    left: `calc(${(column / columns) * 100}% + 2px)`,
    width: `calc(${100 / columns}% - 4px)`,
  }
  return (
    <button type="button" {...buttonProps(props, size, place)}>
      <span className="cal-ev-text">
        <span className="cal-ev-title">
          {onTaskLayer(entry) && <Icon name="task" />}
          {entry.title}
        </span>
        {height >= 32 && (
          <>
            <Response entry={entry} />
            <small>
              {start.slice(11)}
              <span className="cal-ev-end">
                –{end.slice(11)}
                {entry.recurring && t('calendarView.repeats')}
              </span>
            </small>
          </>
        )}
      </span>
      {!entry.readOnly && (
        <span
          className="cal-handle"
          title={t('calendarView.resize', { title: entry.title })}
          onPointerDown={press => {
            press.stopPropagation()
            actions.startResize(press, entry)
          }}
        />
      )}
    </button>
  )
})

function Response({ entry }: { entry: CalendarEntry }) {
  const response = ownResponse(entry)
  return (
    response && response !== 'accepted' && <small className="cal-ev-reply">{responseLabel(response)}</small>
  )
}

function buttonProps({ entry, zone, look, marks, actions }: BlockProps, kind: string, place?: CSSProperties) {
  const response = ownResponse(entry)
  const state = classes({ 'is-task': onTaskLayer(entry), 'is-declined': response === 'declined' })
  const times = entry.allDay ? null : wallClockOf(entry, zone)
  return {
    className: `cal-ev ${kind} ${state} ${marks}`,
    style: { '--c': look.color, ...place } as CSSProperties,
    'data-key': key(entry),
    'aria-label': [entryName(entry, look, zone), responseLabel(response)].filter(Boolean).join(', '),
    title: [entry.title, times ? `${times.start} – ${times.end}` : t('common.allDay'), look.title].join('\n'),
    onClick: () => actions.select(entry),
    onPointerDown: (press: Parameters<GridActions['startDrag']>[0]) => actions.startDrag(press, entry),
  }
}
