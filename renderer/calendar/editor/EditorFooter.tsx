import { t } from '#shared/language/translate.ts'
import { Notice } from '../../ui/Notice.tsx'
import { isMeantElsewhere } from '../../ui/pointer.ts'
import { isSaving } from '../model/state.ts'
import type { EditorProps } from '../page-props.ts'

/** The bottom of the editor: notices, the error, the scope for a repeating event, and the buttons. */
export function EditorFooter({ model, state, editor, readOnly }: EditorProps & { readOnly: boolean }) {
  const { busy, error } = state
  const { entry, item, form, series, seriesLoading, calendarId, guestInput, scope = 'single' } = editor
  const choosesScope = !readOnly && entry?.recurring
  const notifies = !readOnly && Boolean(entry?.hasGuests || form.guests?.length || guestInput?.trim())
  const saving = isSaving(state, editor)
  const saveLabel = t(item ? 'calendarView.scheduleTime' : 'common.save')

  return (
    <footer>
      {scope === 'following' && (
        <p className="sum">
          {t('calendarView.thisAndFutureEventsContinueAsANewSeries')}
          {entry?.hasGuests && t('calendarView.newInvitationsWillBeSentToGuests')}
        </p>
      )}
      {scope === 'all' && <p className="sum">{t('calendarView.newTimesResetEventsEditedIndividually')}</p>}
      {choosesScope && scope === 'single' && (
        <p className="sum">{t('calendarView.onlyThisEventWillChangeChooseAScopeTo')}</p>
      )}
      {notifies && (
        <p className="sum">
          {t('calendarView.savingSendsInvitationsOrUpdateNotificationsDeletingSendsCancellation')}
        </p>
      )}
      {error && <Notice wrong>{error}</Notice>}
      {choosesScope && (
        <label className="cal-inline">
          <span className="label">{t('calendarView.applyTo')}</span>
          <select
            className="pick"
            disabled={busy || !series || seriesLoading}
            value={scope}
            onChange={({ target }) => model.editor.setScope(target.value as typeof scope)}
          >
            <option value="single">{t('calendarView.thisEvent')}</option>
            <option value="following" disabled={!series?.repeat}>
              {t('calendarView.thisAndFollowingEvents')}
            </option>
            <option value="all">{t('calendarView.allEvents')}</option>
          </select>
        </label>
      )}
      <div className="cal-inline">
        {!readOnly && (
          <button
            type="submit"
            className="btn main l"
            disabled={saving || !calendarId || series?.master.pendingSplit}
          >
            {saving ? t('calendarView.saving') : saveLabel}
          </button>
        )}
        <button type="button" className="btn l" disabled={saving} onClick={() => model.editor.close(true)}>
          {t(readOnly ? 'common.close' : 'common.cancel')}
        </button>
        <span className="grow" />
        {entry && !readOnly && (
          <button
            type="button"
            className="btn bare late l"
            disabled={saving}
            onClick={click => isMeantElsewhere(click, '.cal-editor') || model.writer.remove()}
          >
            {t(item ? 'calendarView.unschedule' : 'common.delete')}
          </button>
        )}
      </div>
    </footer>
  )
}
