import { firstPlainLine, plainBody } from '#shared/body/plain-text.ts'
import { t } from '#shared/language/translate.ts'
import type { ResumeContext, ResumeItem } from '#shared/records/ai.ts'
import { displayTaskStatus } from '../view/vocabulary.ts'
import { timeLabel } from './labels.tsx'

interface CurrentItemsProps {
  context: ResumeContext
  onOpen: (id: string) => void
}

/** The vesk's most recently changed tasks and notes. */
export const CurrentItems = ({ context: { items, itemsLimited }, onOpen }: CurrentItemsProps) => (
  <>
    <p className="sum">{t('resumePanel.theseAreTheCurrentSavedContentsNotASnapshot')}</p>
    {items.length === 0 && <p className="empty">{t('resumePanel.noTasksOrNotesInThisVesk')}</p>}
    <ul className="resume-entries">
      {items.map(item => (
        <li key={item.id}>
          <div className="resume-line">
            <button type="button" className="link" onClick={() => onOpen(item.id)}>
              {titleOf(item)}
            </button>
            <span className="sum">
              {statusLabel(item)} {t('resumePanel.updated', { date: timeLabel(item.updatedAt) })}
            </span>
          </div>
          {item.body && <p className="resume-text">{plainBody({ body: item.body })}</p>}
          {item.truncated && (
            <p className="sum">{t('resumePanel.onlyTheBeginningIsShownOpenTheOriginalTo')}</p>
          )}
        </li>
      ))}
    </ul>
    {itemsLimited && <p className="sum">{t('resumePanel.showingOnlyThe10MostRecentlyUpdatedTasksAnd')}</p>}
  </>
)

/** A note's text is shown below. A task lacks a title only if it was a note on another device. */
function titleOf({ title, body, status }: ResumeItem): string {
  if (status === null) return title || t('common.untitledNote')
  return title || firstPlainLine({ body }) || t('common.untitled')
}

function statusLabel({ status }: ResumeItem): string {
  if (status === null) return t('common.note')
  if (status === 'recurring') return t('resumePanel.recurringTaskCheckTheOriginalForOccurrenceStatus')
  return displayTaskStatus(status)
}
