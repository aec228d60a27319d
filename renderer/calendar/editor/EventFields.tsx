import { type Ref, useId, useRef } from 'react'
import { t } from '#shared/language/translate.ts'
import { noteLinks } from '#shared/schedule/note-links.ts'
import { failureText } from '../../ui/ipc-error.ts'
import { MomentField } from '../../ui/MomentField.tsx'
import { Tick } from '../../ui/Tick.tsx'
import { useStartAndEnd } from '../../ui/use-start-and-end.ts'
import { sourceName } from '../entries/labels.ts'
import { durationLabel, repeatAnchor, shownRule, withAllDay, zoneOfEditor } from '../model/editor-form.ts'
import { zoneOf } from '../model/state.ts'
import type { EditorProps } from '../page-props.ts'
import { CalendarRepeatFields } from './CalendarRepeatFields.tsx'
import { CalendarSection } from './CalendarSection.tsx'
import { calendarRepeatLabel } from './repeat-choices.ts'

interface EventFieldsProps extends EditorProps {
  readOnly: boolean
  disabled: boolean
  titleRef: Ref<HTMLInputElement>
}

/** The fields for title, times, calendar, repeat rule, location and notes. For a task, only the times. */
export function EventFields({ readOnly, disabled, titleRef, ...props }: EventFieldsProps) {
  const { model, editor } = props
  const { form, item } = editor
  const text = (name: 'title' | 'location' | 'description') => ({
    value: form[name],
    onChange: ({ target }: { target: { value: string } }) => model.editor.edit({ [name]: target.value }),
  })
  return (
    <fieldset className="cal-fields" disabled={disabled}>
      <input
        ref={titleRef}
        className="field cal-event-title"
        aria-label={t('common.title')}
        placeholder={t('calendarView.addTitle')}
        title={readOnly || item ? form.title : undefined}
        required
        maxLength={1000}
        readOnly={item !== null}
        tabIndex={item ? -1 : 0}
        {...text('title')}
      />
      <Times {...props} />
      {!item && <RepeatSection {...props} />}
      {!item && (!readOnly || form.location) && (
        <CalendarSection
          icon="location"
          label={form.location || t('calendarView.addLocation')}
          expanded={form.location !== ''}
        >
          <input
            className="field"
            aria-label={t('calendarView.location')}
            maxLength={2000}
            {...text('location')}
          />
        </CalendarSection>
      )}
      {!item && (!readOnly || form.description) && (
        <CalendarSection icon="note" label={t('calendarView.notes')} expanded={form.description !== ''}>
          <textarea
            className="field"
            aria-label={t('calendarView.notes')}
            rows={4}
            maxLength={20_000}
            {...text('description')}
          />
          <NoteLinks {...props} />
        </CalendarSection>
      )}
    </fieldset>
  )
}

/** The links of the stored notes. Unlike buttons, they work in a read-only event too. */
function NoteLinks({ model, editor: { entry } }: EditorProps) {
  return noteLinks(entry?.description ?? '').map(address => (
    <a
      key={address}
      className="link cut cal-note-link"
      href={address}
      title={address}
      onClick={click => {
        click.preventDefault()
        model.api.schedule
          .openLink(entry!, address)
          .catch(failure => model.set({ error: failureText(failure) }))
      }}
    >
      {address}
    </a>
  ))
}

function Times({ model, state, editor }: EditorProps) {
  const { form, entry, item, calendarId } = editor
  const id = useId()
  const duration = durationLabel(editor, zoneOf(state))
  const choices = state.sources.filter(source => source.writable || source.id === calendarId)
  const zone = zoneOfEditor(editor, zoneOf(state))
  const timed = useRef(form)
  const times = useStartAndEnd(form, zone, changed => model.editor.edit(changed))
  const timeField = (edge: 'start' | 'end') => (
    <>
      <label className="label" htmlFor={id + edge}>
        {t(`common.${edge}`)}
      </label>
      <MomentField id={id + edge} kind={form.allDay ? 'date' : 'datetime'} required {...times[edge]} />
    </>
  )
  return (
    <div className="cal-times">
      {timeField('start')}
      {timeField('end')}
      <div className="cal-length">
        <Tick
          label={t('common.allDay')}
          checked={form.allDay}
          onChange={allDay => {
            if (allDay) timed.current = form
            model.editor.edit(withAllDay(form, allDay, timed.current))
          }}
        />
        <span className="count cut">
          <output aria-label={t('calendarView.duration')}>{duration}</output>
          {duration && ' · '}
          {zone}
        </span>
      </div>
      {!item && (
        <>
          <label className="label" htmlFor={id}>
            {t('common.calendar')}
          </label>
          <select
            id={id}
            className="pick"
            disabled={entry !== null}
            value={calendarId}
            onChange={({ target }) => model.editor.change({ calendarId: target.value })}
          >
            {!calendarId && state.loading && <option value="">{t('common.loading')}</option>}
            {choices.map(source => (
              <option key={source.id} value={source.id}>
                {sourceName(source, state.accounts)}
              </option>
            ))}
          </select>
        </>
      )}
    </div>
  )
}

function RepeatSection({ model, state, editor }: EditorProps) {
  const { form, entry, series, seriesLoading, scope = 'single' } = editor
  const rule = shownRule(editor, zoneOf(state))
  const custom = entry?.recurring && series?.repeat === null

  function label(): string {
    if (seriesLoading) return t('calendarView.loadingRecurrence')
    if (custom) return t('calendarView.customRecurrence')
    // For a read-only event, the series isn't read, so the rule is unknown.
    return entry?.recurring && !series ? t('calendarView.repeats2') : calendarRepeatLabel(rule)
  }

  return (
    <CalendarSection icon="repeat" label={label()}>
      {seriesLoading && <p className="sum">{t('calendarView.loadingRecurrence')}</p>}
      {custom ? (
        <p className="sum">{t('calendarView.thisRecurrenceWasConfiguredOutsideOrvanelYouCanEdit')}</p>
      ) : (
        <CalendarRepeatFields
          value={rule}
          day={repeatAnchor(editor, zoneOf(state))}
          openedDay={form.start.slice(0, 10)}
          disabled={Boolean(
            (entry?.recurring && (scope === 'single' || !series)) || series?.master.pendingSplit,
          )}
          onChange={repeat => model.editor.edit({ repeat })}
        />
      )}
    </CalendarSection>
  )
}
