import { useId, useRef, useState } from 'react'
import { resumeCandidates, resumeEvidence } from '#shared/ai/resume-input.ts'
import { t } from '#shared/language/translate.ts'
import type { ResumeAction, ResumeContext, ResumeNote, ResumeOffer } from '#shared/records/ai.ts'
import { failureText } from '../ui/ipc-error.ts'
import { Notice } from '../ui/Notice.tsx'
import { mouseRests } from '../ui/pointer.ts'
import { useRefocus } from '../ui/use-refocus.ts'
import { useWrite } from '../ui/use-write.ts'
import { Recommendation, Summary } from './Guidance.tsx'
import { ResumeConsent } from './ResumeConsent.tsx'

interface ResumeAiPanelProps {
  /** Must not change its revision: for another one, give the panel another `key`. */
  context: ResumeContext
  /** True while the context is being read again, since it may have changed. */
  checking: boolean
  onOpenItem: (id: string) => unknown
  onShowItems: () => void
}

/**
 * Asks the AI which task to continue with, or for a summary. The user must first agree to each request. What arrives moves
 * the board below, so it waits until the mouse rests.
 */
export function ResumeAiPanel({ context, checking, onOpenItem, onShowItems }: ResumeAiPanelProps) {
  const { busy, error, write, fail, clearError } = useWrite()
  const [offer, setOffer] = useState<ResumeOffer | null>(null)
  /** `taskId` is null if the AI recommends no task. */
  const [recommendation, setRecommendation] = useState<{ taskId: string | null } | null>(null)
  const [notes, setNotes] = useState<ResumeNote[] | null>(null)
  const buttons = { select: useRef<HTMLButtonElement>(null), explain: useRef<HTMLButtonElement>(null) }
  const results = useRef<HTMLDivElement>(null)
  const refocus = useRefocus()
  const eligibilityId = useId()

  const evidence = resumeEvidence(context)
  const eligible = resumeCandidates({ evidence }).length > 0

  const prepare = (action: ResumeAction) =>
    write(async () => {
      setOffer(null)
      setNotes(null)
      if (action === 'select') setRecommendation(null)
      const prepared = await orvanel.resume.prepare(context.workspaceId, action).finally(mouseRests)
      if (prepared.revision !== context.revision) {
        throw new Error(t('resumeAiPanel.theSourcesChangedReloadRecentRecords'))
      }
      const { taskId } = prepared
      setRecommendation(shown => (shown && taskId ? { taskId } : null))
      setOffer(prepared)
    })

  const agree = ({ id }: ResumeOffer) =>
    write(async () => {
      const result = await orvanel.resume.generate(context.workspaceId, id).finally(mouseRests)
      if (result.action === 'select') setRecommendation(result)
      else setNotes(result.notes)
      setOffer(null)
      refocus(() => results.current)
    })

  function cancel({ action }: ResumeOffer) {
    setOffer(null)
    clearError()
    refocus(() => buttons[action].current)
  }

  /** Returns the function that opens an entry's source; null for a log, or a material without an address. */
  function openerOf(evidenceId: string): (() => void) | null {
    const item = context.items.find(({ id }) => evidenceId === `i:${id}`)
    const material = context.sessions
      .flatMap(({ materials }) => materials)
      .find(({ id, excerpt }) => evidenceId === `a:${id}` || evidenceId === `e:${excerpt?.id}`)
    const opening = (open: () => unknown) => () =>
      Promise.try(open).catch(failure => fail(failureText(failure)))
    if (item) return opening(() => onOpenItem(item.id))
    return material?.url ? opening(() => orvanel.activity.openSource(material.id)) : null
  }

  const recommendLabel = recommendation ? 'resumeAiPanel.recommendAgain' : 'resumeAiPanel.recommendATask'
  return (
    <section className="resume-ai" aria-label={t('resumeAiPanel.aIResumeGuidance')}>
      <h3>{t('resumeAiPanel.whatToWorkOnNext')}</h3>
      <div ref={results} className="resume-results" tabIndex={-1} hidden={checking}>
        {recommendation && (
          <Recommendation
            task={context.items.find(({ id }) => recommendation.taskId === `i:${id}`)}
            openerOf={openerOf}
          />
        )}
        {notes && <Summary notes={notes} evidence={evidence} openerOf={openerOf} />}
      </div>
      <div className="ai-actions">
        <button
          type="button"
          ref={buttons.select}
          className="btn"
          disabled={busy || checking || !eligible}
          aria-describedby={eligible ? undefined : eligibilityId}
          onClick={() => prepare('select')}
        >
          {t(eligible ? recommendLabel : 'resumeAiPanel.noEligibleTasks')}
        </button>
        <button
          type="button"
          ref={buttons.explain}
          className="btn"
          disabled={busy || checking || evidence.length === 0}
          onClick={() => prepare('explain')}
        >
          {t(notes ? 'resumeAiPanel.summarizeAgain' : 'resumeAiPanel.summarizeRecords')}
        </button>
        <span className="sum" role="status">
          {busy && t('resumeAiPanel.preparingResumeGuidanceYouCanStartThisVeskNow')}
        </span>
      </div>
      {!eligible && (
        <div className="sum">
          <p id={eligibilityId}>{t('resumeAiPanel.recommendationsUseRecentTasksMarkedToDoOrIn')}</p>
          <p>
            {t('resumeAiPanel.addATaskToThisVeskOrOpenA')}{' '}
            {context.items.length > 0 && (
              <button type="button" className="link" onClick={onShowItems}>
                {t('resumeAiPanel.viewTasksAndNotes')}
              </button>
            )}
          </p>
        </div>
      )}
      {error && <Notice wrong>{error}</Notice>}
      {offer && (
        <ResumeConsent
          offer={offer}
          hidden={checking}
          busy={busy}
          failed={error !== ''}
          onAgree={() => agree(offer)}
          onCancel={() => cancel(offer)}
        />
      )}
    </section>
  )
}
