import { plainBody } from '#shared/body/plain-text.ts'
import { t } from '#shared/language/translate.ts'
import type { ResumeEvidence, ResumeItem, ResumeNote } from '#shared/records/ai.ts'
import { Fold } from '../ui/Fold.tsx'

/** Returns the function that opens the source of an evidence entry, or null if it has none. */
type OpenerOf = (evidenceId: string) => (() => void) | null

/** The task that the AI recommends, or a message that it recommends none. */
export function Recommendation({ task, openerOf }: { task: ResumeItem | undefined; openerOf: OpenerOf }) {
  if (!task) return <p>{t('resumeAiPanel.thereIsNotEnoughEvidenceToRecommendOneTask')}</p>
  const { id, title, body, truncated } = task
  return (
    <div>
      <div className="resume-line resume-pick">
        <strong>{title || t('resumeAiPanel.untitledTask')}</strong>
        <button type="button" className="link" onClick={() => openerOf(`i:${id}`)?.()}>
          {t('resumeAiPanel.openTask')}
        </button>
      </div>
      {(body || truncated) && (
        <Fold label={t('resumeAiPanel.viewTaskContent')} className="ai-fold">
          <p className="resume-text">{plainBody({ body })}</p>
          {truncated && <p className="sum">{t('resumeAiPanel.onlyPartOfTheContentIsShown')}</p>}
        </Fold>
      )}
      <p className="sum">{t('resumeAiPanel.aISelectedThisExistingTaskCheckWhetherTheRecommendation')}</p>
    </div>
  )
}

const NOTE_LABELS = {
  record: 'resumeAiPanel.pastRecords',
  current: 'common.currentTasksAndNotes',
  reference: 'resumeAiPanel.observedMaterials',
} as const

interface SummaryProps {
  notes: ResumeNote[]
  evidence: ResumeEvidence[]
  openerOf: OpenerOf
}

/** The AI's notes on the records, each with its evidence. */
export const Summary = ({ notes, evidence, openerOf }: SummaryProps) => (
  <div>
    <h4>{t('resumeAiPanel.recordSummary')}</h4>
    {notes.length === 0 && <p>{t('resumeAiPanel.thereIsNotEnoughEvidenceToSummarize')}</p>}
    <ul className="resume-notes">
      {notes.map(({ kind, text, evidenceIds }) => (
        <li key={`${kind} ${text}`}>
          <p>{text}</p>
          <Fold
            label={`${t(NOTE_LABELS[kind])} ${t('resumeAiPanel.sources', { count: evidenceIds.length })}`}
            className="ai-fold"
          >
            <ul className="resume-evidence">
              {[...new Set(evidenceIds)].map(id => (
                <Source
                  key={id}
                  id={id}
                  entry={evidence.find(entry => entry.id === id)}
                  open={openerOf(id)}
                />
              ))}
            </ul>
          </Fold>
        </li>
      ))}
    </ul>
    <p className="sum">{t('resumeAiPanel.aISummaryItMayDifferFromTheOriginalCheck')}</p>
  </div>
)

interface SourceProps {
  id: string
  entry: ResumeEvidence | undefined
  open: (() => void) | null
}

const Source = ({ id, entry, open }: SourceProps) => (
  <li>
    <div className="resume-line">
      <strong>{entry?.title || id}</strong>
      {open && (
        <button type="button" className="link" onClick={open}>
          {t('common.openSource')}
        </button>
      )}
    </div>
    <p className="resume-text">{entry?.text}</p>
  </li>
)
