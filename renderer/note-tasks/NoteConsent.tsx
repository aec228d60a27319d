import { noteTaskInput } from '#shared/ai/note-tasks.ts'
import { canRequest } from '#shared/ai/usage.ts'
import { t } from '#shared/language/translate.ts'
import type { AiUsage, NoteTaskOffer } from '#shared/records/ai.ts'
import { AiUsageSummary } from '../ai/AiUsageSummary.tsx'
import { Fold } from '../ui/Fold.tsx'

interface NoteConsentProps {
  context: NoteTaskOffer
  usage: AiUsage
  busy: boolean
  /** True if the user has edited rows, which the AI's answer would replace. */
  dirty: boolean
  onAgree: () => void
  onCancel: () => void
}

/** Shows what part of the note will be sent to whom, and the price. */
export function NoteConsent({ context, usage, busy, dirty, onAgree, onCancel }: NoteConsentProps) {
  const { title, body } = noteTaskInput(context)
  const scope = t(context.selection ? 'noteTasksPanel.selectedText' : 'noteTasksPanel.thisNoteSContent')
  return (
    <div className="ai-consent">
      <div>
        <p>{t('noteTasksPanel.theNoteTitleAndTextShownBelowAreSent')}</p>
        <Fold label={`${t('noteTasksPanel.reviewTextToSend')} ${scope}`} className="ai-fold">
          <strong>{title || t('common.untitledNote')}</strong>
          <p className="ai-text">{body}</p>
        </Fold>
      </div>
      <p className="sum">{t('noteTasksPanel.theOrvanelServerDoesNotRetainTheSourceText')}</p>
      <AiUsageSummary usage={usage} />
      <p className="sum">{t('noteTasksPanel.chargeOnCompletion')}</p>
      <div className="ai-actions">
        <button
          type="button"
          className="btn main"
          disabled={busy || dirty || !canRequest(usage)}
          onClick={onAgree}
        >
          {t('noteTasksPanel.agreeAndFindCandidatesCredits', { count: usage.cost })}
        </button>
        <button type="button" className="btn bare" disabled={busy} onClick={onCancel}>
          {t('common.cancel')}
        </button>
      </div>
    </div>
  )
}
