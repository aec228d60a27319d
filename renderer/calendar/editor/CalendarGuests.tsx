import { useRef } from 'react'
import { t } from '#shared/language/translate.ts'
import type { CalendarAttendee, CalendarEntry } from '#shared/records/calendar.ts'
import { guestEmails } from '#shared/schedule/guests.ts'
import { failureText } from '../../ui/ipc-error.ts'
import { isSubmit } from '../../ui/keys.ts'
import { responseLabel } from '../entries/labels.ts'
import { addGuests } from '../model/editor-form.ts'

interface CalendarGuestsProps {
  entry: CalendarEntry | null
  /** The edited list; by default the entry's own guests. */
  guests: string[] | undefined
  /** The text typed in the field, not added yet. */
  input: string
  editable: boolean
  onInput: (text: string) => void
  onChange: (guests: string[]) => void
  onError: (error: string) => void
}

const MAX_GUESTS = 200

/** An event's organizer and guests with their answers. An incomplete or very long list can't be edited here. */
export function CalendarGuests({
  entry,
  guests,
  input,
  editable,
  onInput,
  onChange,
  onError,
}: CalendarGuestsProps) {
  const list = guests ?? guestEmails(entry)
  const canEdit = editable && !entry?.attendeesOmitted && list.length <= MAX_GUESTS
  const organizer = entry?.organizer
  const field = useRef<HTMLInputElement>(null)

  /** Changes the list and focuses the field, since the pressed button is then disabled or removed. */
  function change(changed: string[]) {
    onChange(changed)
    field.current?.focus({ preventScroll: true })
  }

  function add() {
    if (!input.trim()) return
    try {
      change(addGuests(list, input))
    } catch (failure) {
      onError(failureText(failure))
    }
  }

  return (
    <div className="cal-guests">
      <h3 className="hide">
        {t('calendarGuests.guests')}
        {list.length > 0 && t('calendarGuests.label', { count: list.length })}
      </h3>
      {organizer && (
        <p className="sum" title={organizer.email}>
          {t('calendarGuests.organizer')} {organizer.displayName || organizer.email}
          {organizer.self && t('calendarGuests.thisCalendar')}
        </p>
      )}
      {canEdit && (
        <div className="cal-inline">
          <input
            ref={field}
            className="field"
            inputMode="email"
            spellCheck={false}
            aria-label={t('calendarGuests.guestEmails')}
            placeholder={t('calendarGuests.emailsSeparatedByCommas')}
            value={input}
            onChange={({ target }) => onInput(target.value)}
            onPaste={paste => {
              const lines = paste.clipboardData
                .getData('text')
                .trim()
                .split(/\s*\n\s*/)
              if (lines.length === 1) return
              // The field would join the lines.
              paste.preventDefault()
              const { selectionStart, selectionEnd } = paste.currentTarget
              paste.currentTarget.setRangeText(lines.join(', '), selectionStart!, selectionEnd!, 'end')
              onInput(paste.currentTarget.value)
            }}
            onKeyDown={press => {
              if (!isSubmit(press)) return
              press.preventDefault()
              add()
            }}
          />
          <button type="button" className="btn l" disabled={!input.trim()} onClick={add}>
            {t('common.add')}
          </button>
        </div>
      )}
      <ul className="rows">
        {list.map(email => (
          <Guest
            key={email}
            email={email}
            attendee={entry?.attendees?.find(attendee => attendee.email.toLowerCase() === email)}
            onRemove={canEdit ? () => change(list.filter(other => other !== email)) : undefined}
          />
        ))}
      </ul>
      {entry?.attendeesOmitted && (
        <p className="sum">{t('calendarGuests.onlyVisibleGuestsAreShownCheckGoogleCalendarFor')}</p>
      )}
      {list.length > MAX_GUESTS && (
        <p className="sum">{t('calendarGuests.editGuestListsLargerThan200PeopleInGoogle')}</p>
      )}
    </div>
  )
}

interface GuestProps {
  email: string
  attendee: CalendarAttendee | undefined
  onRemove: (() => void) | undefined
}

const Guest = ({ email, attendee, onRemove }: GuestProps) => (
  <li>
    <div className="grow">
      {attendee?.displayName || email}
      {attendee?.self && t('calendarGuests.thisCalendar')}
      {attendee?.displayName && <small>{email}</small>}
      <small>
        {responseLabel(attendee?.responseStatus ?? 'needsAction')}
        {attendee?.optional && t('calendarGuests.optional')}
      </small>
    </div>
    {onRemove && (
      <span className="acts">
        <button type="button" aria-label={t('calendarGuests.removeGuest', { email })} onClick={onRemove}>
          {t('common.delete')}
        </button>
      </span>
    )}
  </li>
)
