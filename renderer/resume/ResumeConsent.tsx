import { canRequest } from '#shared/ai/usage.ts'
import { t } from '#shared/language/translate.ts'
import type { ResumeEvidence, ResumeOffer } from '#shared/records/ai.ts'
import { AiUsageSummary } from '../ai/AiUsageSummary.tsx'
import { Fold } from '../ui/Fold.tsx'
import { readableAddress } from '../view/readable-address.ts'

const TEXTS = {
  select: {
    provider: 'TypeSafe (Jev)',
    heading: 'resumeAiPanel.beforeRequestingARecommendation',
    purpose: 'resumeAiPanel.toRecommendOneExistingTask',
    charge: 'resumeAiPanel.creditsAreUsedOnSuccessIncludingWhenNoTask',
    terms: 'resumeAiPanel.typeSafeDoesNotUseInputToTrainModelsIt',
  },
  explain: {
    provider: 'OpenAI',
    heading: 'resumeAiPanel.beforeRequestingASummary',
    purpose: 'resumeAiPanel.toSummarizeRecords',
    charge: 'resumeAiPanel.creditsAreUsedOnSuccessNoChargeOnFailure',
    terms: 'resumeAiPanel.byDefaultOpenAIDoesNotUseAPIDataFor',
  },
} as const

const KIND_LABELS = {
  current_task: 'resumeAiPanel.currentSavedContent',
  current_note: 'resumeAiPanel.currentSavedContent',
  group_session: 'resumeAiPanel.groupWideRecord',
  session: 'resumeAiPanel.completedRecord',
  activity: 'resumeAiPanel.observedMaterials',
  excerpt: 'resumeAiPanel.observedMaterials',
} as const

interface ResumeConsentProps {
  offer: ResumeOffer
  hidden: boolean
  busy: boolean
  /** The last attempt failed. Agreeing again repeats the same request. */
  failed: boolean
  onAgree: () => void
  onCancel: () => void
}

/** Shows what will be sent to whom, and the price. The listed evidence is exactly what is sent. */
export function ResumeConsent({ offer, hidden, busy, failed, onAgree, onCancel }: ResumeConsentProps) {
  const { action, taskId, usage, input } = offer
  const { workspace, evidence } = input
  const texts = TEXTS[action]
  return (
    <section className="ai-consent" aria-label={t('resumeAiPanel.confirmAIRequest')} hidden={hidden}>
      <h4>{t(texts.heading)}</h4>
      <div>
        <p>
          {t('resumeAiPanel.sendMaterialsThroughTheOrvanelServerTo')}
          <strong>{texts.provider}</strong>
          {t(texts.purpose)}
        </p>
        <p className="sum">{t('resumeAiPanel.thisIncludesTheVeskNameRecordsTasksNotesMaterial')}</p>
      </div>
      {taskId && (
        <p>
          {t('resumeAiPanel.taskReferencedInTheSummary')}{' '}
          {evidence.find(({ id }) => id === taskId)?.title || t('resumeAiPanel.untitledTask')}
        </p>
      )}
      <AiUsageSummary usage={usage} />
      <div>
        <p className="sum">{t(texts.charge)}</p>
        <Fold
          label={t('resumeAiPanel.reviewSourcesToSend', { count: evidence.length, workspace })}
          className="ai-fold"
        >
          <ul className="resume-evidence">
            {evidence.map(entry => (
              <Evidence key={entry.id} entry={entry} />
            ))}
          </ul>
        </Fold>
        <Fold label={t('resumeAiPanel.privacy')} className="ai-fold">
          <p className="sum">
            {t('resumeAiPanel.thisIsSeparateFromConsentForActivityCollectionAnd')} {t(texts.terms)}{' '}
            {t('resumeAiPanel.guidanceIsDiscardedIfTheSourceChangesOrYou')}
          </p>
        </Fold>
      </div>
      <div className="ai-actions">
        <button type="button" className="btn main" disabled={busy || !canRequest(usage)} onClick={onAgree}>
          {failed
            ? t('resumeAiPanel.checkTheSameRequest')
            : t(`resumeAiPanel.agree.${action}`, { count: usage.cost })}
        </button>
        <button type="button" className="btn bare" disabled={busy} onClick={onCancel}>
          {t('common.cancel')}
        </button>
      </div>
    </section>
  )
}

const Evidence = ({ entry: { id, kind, title, url, text, truncated } }: { entry: ResumeEvidence }) => (
  <li>
    <div className="resume-line">
      <strong>{title || id}</strong>
      <span className="sum">{t(KIND_LABELS[kind])}</span>
    </div>
    {url && <p className="resume-text">{readableAddress(url)}</p>}
    <p className="resume-text">{text}</p>
    {truncated && <p className="empty">{t('resumeAiPanel.onlyPartOfTheContentIsIncluded')}</p>}
  </li>
)
