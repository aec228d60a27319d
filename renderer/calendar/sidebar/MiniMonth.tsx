import { memo } from 'react'
import { t } from '#shared/language/translate.ts'
import { classes } from '../../ui/classes.ts'
import { Icon } from '../../ui/Icon.tsx'
import { displayWeekday, WEEKDAY_ORDER } from '../../view/days.ts'
import { monthDays, shiftMonth, weekStart } from '../entries/days.ts'
import { dayNumber, monthTitle } from '../entries/labels.ts'

interface MiniMonthProps {
  date: string
  today: string
  marksWeek: boolean
  onPick: (day: string) => void
}

export const MiniMonth = memo(function MiniMonth({ date, today, marksWeek, onPick }: MiniMonthProps) {
  return (
    <section className="cal-mini" aria-label={t('calendarView.miniCalendar')}>
      <header>
        <b className="grow">{monthTitle(date)}</b>
        <button
          type="button"
          className="icon-btn s"
          aria-label={t('calendarView.miniCalendarPreviousMonth')}
          data-repeatable
          onClick={() => onPick(shiftMonth(date, -1))}
        >
          <Icon name="left" />
        </button>
        <button
          type="button"
          className="icon-btn s"
          aria-label={t('calendarView.miniCalendarNextMonth')}
          data-repeatable
          onClick={() => onPick(shiftMonth(date, 1))}
        >
          <Icon name="right" />
        </button>
      </header>
      <div className="cal-mini-days">
        {WEEKDAY_ORDER.map(weekday => (
          <span key={weekday}>{displayWeekday(weekday)}</span>
        ))}
        {monthDays(date).map(day => (
          <button
            type="button"
            key={day}
            className={classes({
              'is-outside': day.slice(0, 7) !== date.slice(0, 7),
              'in-week': marksWeek && weekStart(day) === weekStart(date),
            })}
            aria-label={t('calendarView.goTo', { day })}
            aria-pressed={day === date}
            aria-current={day === today ? 'date' : undefined}
            onClick={() => onPick(day)}
          >
            {dayNumber(day)}
          </button>
        ))}
      </div>
    </section>
  )
})
