import { t } from '#shared/language/translate.ts'
import { isMeantElsewhere } from '../../ui/pointer.ts'
import { ownResponse } from '../entries/entry.ts'
import { responseLabel } from '../entries/labels.ts'
import type { EditorProps } from '../page-props.ts'

/** The buttons that answer an invitation. They also work on a read-only event. */
export function Reply({ model, state: { busy }, editor }: EditorProps) {
  const { entry, series, seriesLoading, response, replyScope = 'single' } = editor
  const answered = replyScope === 'all' ? series?.master : entry
  const current = response ?? (answered && ownResponse(answered))
  return (
    <section className="cal-reply" aria-label={t('calendarView.rSVP')}>
      <h3>{t('calendarView.willYouAttend')}</h3>
      {entry?.recurring && (
        <select
          className="pick"
          aria-label={t('calendarView.responseScope')}
          disabled={busy || seriesLoading}
          value={replyScope}
          onChange={({ target }) => model.editor.change({ replyScope: target.value as typeof replyScope })}
        >
          <option value="single">{t('calendarView.thisEvent')}</option>
          <option value="all" disabled={!series?.master.canRespond}>
            {t('calendarView.allEvents')}
          </option>
        </select>
      )}
      <div className="days">
        {(['accepted', 'tentative', 'declined'] as const).map(status => (
          <button
            type="button"
            key={status}
            aria-pressed={status === current}
            disabled={busy}
            onClick={click => isMeantElsewhere(click, '.cal-editor') || model.series.respond(status)}
          >
            {responseLabel(status)}
          </button>
        ))}
      </div>
      <p className="sum">{t('calendarView.yourResponseFromThisCalendarIsSentToThe')}</p>
    </section>
  )
}
