import { type CSSProperties, memo } from 'react'
import { t } from '#shared/language/translate.ts'
import type { CalendarEntry } from '#shared/records/calendar.ts'
import { classes } from '../../ui/classes.ts'
import { Icon } from '../../ui/Icon.tsx'
import type { Segment } from '../entries/day-layout.ts'
import { PIXELS_PER_MINUTE } from '../entries/days.ts'
import { key, ownResponse, wallClockOf } from '../entries/entry.ts'
import { entryName, responseLabel, type SourceLook, timeOnDay } from '../entries/labels.ts'
import { onTaskLayer } from '../entries/task-entry.ts'
import type { GridActions } from './grid-props.ts'

interface BlockProps {
  entry: CalendarEntry
  /** The day of the column or cell that contains the block. */
  day: string
  zone: string
  look: SourceLook
  /** The class names for a selected, highlighted or dragged entry. */
  marks: string
  actions: GridActions
}

/** An entry on one line, in the all-day row or a month cell. */
export const LineBlock = memo(function LineBlock(props: BlockProps) {
  const { entry, day, zone } = props
  const time = !entry.allDay && timeOnDay(entry, day, zone)
  return (
    <button type="button" {...buttonProps(props, entry.allDay ? 'is-line' : 'is-line is-timed')}>
      {onTaskLayer(entry) && <TaskBox entry={entry} />}
      {time && <time>{time}</time>}
      <span className="cut">{entry.title}</span>
      {entry.allDay && <Response entry={entry} />}
    </button>
  )
})

interface TimedBlockProps extends BlockProps, Segment {
  /** The width of the day column. */
  dayWidth: number
  /** For a long block, the height of the grid's head, below which its text stays visible. */
  stickyTop: number | undefined
}

/** A timed entry in a day column. A small block shows fewer details. */
export const TimedBlock = memo(function TimedBlock(props: TimedBlockProps) {
  const { entry, day, zone, top, bottom, column, columns, dayWidth, stickyTop, actions } = props
  const height = (bottom - top) * PIXELS_PER_MINUTE
  const width = dayWidth / columns - 4
  const [narrow, wide] = [width < 40, width > 100]
  const time = timeOnDay(entry, day, zone, wide)
  const size = classes({
    'is-placed': true,
    'is-narrow': narrow,
    'is-slim': !narrow && width < 60,
    'is-low': height < 32,
    'is-tall': !narrow && height >= 44,
    'is-tight': height >= 32 && height < 66,
    'is-long': stickyTop !== undefined,
  })
  const place = {
    top: top * PIXELS_PER_MINUTE,
    height,
    left: `calc(${(column / columns) * 100}% + 2px)`,
    width: `calc(${100 / columns}% - 4px)`,
  }
  return (
    <button type="button" {...buttonProps(props, size, place)}>
      {narrow ? (
        <span className="cal-ev-title" style={{ maxHeight: wholeLines(height) }}>
          {entry.title}
        </span>
      ) : (
        <span className="cal-ev-text" style={{ top: stickyTop }}>
          <span className="cal-ev-title">
            {onTaskLayer(entry) && <TaskBox entry={entry} />}
            {entry.title}
          </span>
          {height >= 32 && <Response entry={entry} />}
          {height >= 32 && time && (
            <small className={entry.recurring ? 'cut' : undefined}>
              {time}
              {wide && entry.recurring && t('calendarView.repeats')}
            </small>
          )}
        </span>
      )}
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

/** A check box that shows whether the task is done. */
export const TaskBox = ({ entry, className }: { entry: CalendarEntry; className?: string }) => (
  <Icon name={entry.done ? 'task' : 'open'} className={className} />
)

const LINE = 16

const wholeLines = (height: number) => Math.max(1, Math.floor((height - 4) / LINE)) * LINE

function Response({ entry }: { entry: CalendarEntry }) {
  const response = ownResponse(entry)
  return (
    response &&
    response !== 'accepted' && <small className="cal-ev-reply cut">{responseLabel(response)}</small>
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
