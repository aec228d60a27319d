import { weekdayOf } from '#shared/dates/date-key.ts'
import { t } from '#shared/language/translate.ts'
import type { RepeatSpec } from '#shared/records/calendar.ts'
import { validCalendarDay } from '#shared/schedule/days.ts'
import { dayOfMonth, isInLastWeekOfMonth } from '#shared/schedule/repeat-rule.ts'
import { MomentField } from '../../ui/MomentField.tsx'
import { displayWeekday, WEEKDAY_ORDER } from '../../view/days.ts'
import { endOf, FREQUENCIES, type RepeatEnd, withEnd, withFrequency } from './repeat-choices.ts'

interface CalendarRepeatFieldsProps {
  value: RepeatSpec | null
  /** The day from which the rule repeats. */
  day: string
  /** The day of the occurrence in the editor, which may be much later. A weekly rule and an end date are proposed for it. */
  openedDay: string
  disabled: boolean
  onChange: (value: RepeatSpec | null) => void
}

/** The fields of a repeat rule. Whether it fits the start day is checked on saving. */
export function CalendarRepeatFields({
  value,
  day,
  openedDay,
  disabled,
  onChange,
}: CalendarRepeatFieldsProps) {
  if (!validCalendarDay(day))
    return <p className="sum">{t('calendarRepeatFields.setAStartDateToConfigureRecurrence')}</p>
  return (
    <fieldset className="cal-repeat" disabled={disabled}>
      <select
        className="pick"
        aria-label={t('common.repeat')}
        value={value?.frequency ?? ''}
        onChange={({ target }) =>
          onChange(
            target.value ? withFrequency(value, target.value as RepeatSpec['frequency'], openedDay) : null,
          )
        }
      >
        <option value="">{t('calendarRepeatFields.doesNotRepeat')}</option>
        {Object.entries(FREQUENCIES).map(([frequency, label]) => (
          <option key={frequency} value={frequency}>
            {t(label)}
          </option>
        ))}
      </select>
      {value && (
        <>
          <div className="cal-inline">
            <NumberField
              label={t('calendarRepeatFields.repeatInterval')}
              max={999}
              value={value.interval}
              onChange={interval => onChange({ ...value, interval })}
            />
            {t(`repeat.unit.${value.frequency}`, { count: value.interval })}
          </div>
          {value.frequency === 'WEEKLY' && <Weekdays value={value} day={day} onChange={onChange} />}
          {value.frequency === 'MONTHLY' && <MonthlyPattern value={value} day={day} onChange={onChange} />}
          <End value={value} openedDay={openedDay} onChange={onChange} />
          {(value.frequency === 'MONTHLY' || value.frequency === 'YEARLY') && (
            <p className="sum">{t('calendarRepeatFields.monthsOrYearsWithoutThatDateAreSkipped')}</p>
          )}
        </>
      )}
    </fieldset>
  )
}

interface RuleProps {
  value: RepeatSpec
  day: string
  onChange: (value: RepeatSpec) => void
}

function Weekdays({ value, day, onChange }: RuleProps) {
  const chosen = value.weekdays ?? [weekdayOf(day)]
  const toggled = (weekday: number) =>
    chosen.includes(weekday) ? chosen.filter(other => other !== weekday) : [...chosen, weekday].sort()
  return (
    <fieldset className="cal-weekdays" aria-label={t('common.repeatWeekdays')}>
      {WEEKDAY_ORDER.map(weekday => (
        <label key={weekday}>
          <input
            type="checkbox"
            checked={chosen.includes(weekday)}
            onChange={() => onChange({ ...value, weekdays: toggled(weekday) })}
          />
          {displayWeekday(weekday)}
        </label>
      ))}
    </fieldset>
  )
}

const ORDINALS = ['first', 'second', 'third', 'fourth', 'fifth'] as const

function MonthlyPattern({ value, day, onChange }: RuleProps) {
  const weekday = displayWeekday(weekdayOf(day))
  const ordinal = t(`repeat.ordinal.${ORDINALS[Math.ceil(dayOfMonth(day) / 7) - 1]!}`)
  return (
    <select
      className="pick"
      aria-label={t('calendarRepeatFields.monthlyPattern')}
      value={value.monthly ?? 'date'}
      onChange={({ target }) => onChange({ ...value, monthly: target.value as RepeatSpec['monthly'] })}
    >
      <option value="date">{t('calendarRepeatFields.monthlyOnDay', { slice: dayOfMonth(day) })}</option>
      <option value="weekday">{t('repeat.monthlyWeekday', { ordinal, weekday })}</option>
      <option value="lastWeekday" disabled={!isInLastWeekOfMonth(day)}>
        {t('calendarRepeatFields.monthlyOnLast', { weekday })}
      </option>
    </select>
  )
}

function End({ value, openedDay, onChange }: Omit<RuleProps, 'day'> & { openedDay: string }) {
  const end = endOf(value)
  return (
    <>
      <div className="cal-inline">
        <select
          className="pick"
          aria-label={t('calendarRepeatFields.repeatEnds')}
          value={end}
          onChange={({ target }) => onChange(withEnd(value, target.value as RepeatEnd, openedDay))}
        >
          <option value="never">{t('calendarRepeatFields.never')}</option>
          <option value="until">{t('calendarRepeatFields.onADate')}</option>
          <option value="count">{t('calendarRepeatFields.afterANumberOfOccurrences')}</option>
        </select>
        {end === 'until' && (
          <MomentField
            kind="date"
            aria-label={t('calendarRepeatFields.repeatEndDate')}
            required
            isPlan
            value={value.until!}
            onChange={until => onChange({ ...value, until })}
          />
        )}
      </div>
      {end === 'count' && (
        <div className="cal-inline">
          <NumberField
            label={t('calendarRepeatFields.occurrences2')}
            max={10_000}
            value={value.count!}
            onChange={count => onChange({ ...value, count })}
          />
        </div>
      )}
    </>
  )
}

interface NumberFieldProps {
  label: string
  max: number
  value: number
  onChange: (value: number) => void
}

/** An empty field reports 0 but stays empty, so that the form is invalid. */
const NumberField = ({ label, max, value, onChange }: NumberFieldProps) => (
  <label>
    {label}
    <input
      type="number"
      className="field"
      required
      min={1}
      max={max}
      value={value || ''}
      // A digit typed after a click replaces the number.
      onClick={click => click.currentTarget.select()}
      onChange={({ target }) => onChange(Number(target.value))}
    />
  </label>
)
