import { useEffect, useRef } from 'react'
import { canRequest } from '#shared/ai/usage.ts'
import { t } from '#shared/language/translate.ts'
import type { AiUsage, BackgroundDraft } from '#shared/records/ai.ts'
import { AiUsageSummary } from '../ai/AiUsageSummary.tsx'
import { isFocusLost } from '../ui/focus.ts'
import { stripIpcError } from '../ui/ipc-error.ts'
import { Notice } from '../ui/Notice.tsx'
import { PromptFields } from './PromptFields.tsx'
import { useGenerator } from './use-generator.ts'

export interface BackgroundGeneratorProps {
  workspaceId: string
  /** The vesk's own picture, if it is the current background. */
  appliedImage: string | null
  /** True if the vesk was deleted, or while another picture is being applied. */
  disabled: boolean
  /** Makes the finished picture the background. Throws the error to show. */
  apply: () => Promise<void>
}

/** Generates a background from a short description, and shows the progress. */
export function BackgroundGenerator({
  workspaceId,
  appliedImage,
  disabled,
  apply,
}: BackgroundGeneratorProps) {
  const { input, usage, draft, busy, error, run, edit, create, refresh } = useGenerator(workspaceId, disabled)
  const locked = busy || disabled
  const generating = draft?.state === 'pending'
  const applied = draft?.image === appliedImage
  const ready = usage && canRequest(usage) && input?.purpose.trim() && input.time.trim()
  const failure = error || (draft?.error && stripIpcError(draft.error))
  const root = useRef<HTMLDivElement>(null)

  // Generate and Apply stay disabled afterwards and can't get the focus back, so the panel gets it.
  useEffect(() => {
    if (!locked && isFocusLost()) root.current?.focus({ preventScroll: true })
  }, [locked])
  // The error is at the bottom of the tab, which may be taller than the window.
  useEffect(() => {
    if (failure) root.current?.querySelector('[role="alert"]')?.scrollIntoView({ block: 'nearest' })
  }, [failure])

  return (
    <div className="made" ref={root} tabIndex={-1}>
      <p className="sum">{t('backgroundGenerator.createAViewFromInsideAHanokThatSuits')}</p>
      {draft?.image && (
        <figure>
          <img
            src={draft.image}
            alt={t('backgroundGenerator.previewOfTheGeneratedVeskBackground')}
            onLoad={({ currentTarget }) => currentTarget.scrollIntoView({ block: 'nearest' })}
          />
          <figcaption>
            <span className="sum">
              {t('backgroundGenerator.generatedCreditsUsed', { count: draft.cost })}
            </span>
            <button type="button" className="btn" disabled={locked || applied} onClick={() => run(apply)}>
              {t(applied ? 'backgroundGenerator.appliedToThisVesk' : 'backgroundGenerator.applyToThisVesk')}
            </button>
          </figcaption>
        </figure>
      )}
      <PromptFields input={input} disabled={locked || generating} onChange={edit} />
      <p className="sum">{t('backgroundGenerator.thisDraftUsesTheVeskNameAndRecentWork')}</p>
      {usage ? <AiUsageSummary usage={usage} /> : <p className="sum">{t('common.checking')}</p>}
      <div className="ai-actions">
        <button
          type="button"
          className="btn main l"
          disabled={locked || generating || !ready}
          onClick={create}
        >
          {createLabel(draft, usage)}
        </button>
        <button type="button" className="btn bare" disabled={locked} onClick={refresh}>
          {t('backgroundGenerator.refreshUsageAndResults')}
        </button>
      </div>
      {generating && (
        <Notice className="made-status">
          <strong>{t('backgroundGenerator.creatingABackgroundForThisVesk')}</strong>
          <span className="sum">{t('backgroundGenerator.thisMayTakeALittleWhileGenerationContinuesIf')}</span>
        </Notice>
      )}
      {failure && <Notice wrong>{failure}</Notice>}
      <div className="sum">
        <p>{t('backgroundGenerator.creditsAreUsedWhenGenerationSucceedsRegeneratingUsesMore')}</p>
        <p>{t('backgroundGenerator.resultsStayOnTheServerFor7DaysDownloaded')}</p>
      </div>
    </div>
  )
}

function createLabel(draft: BackgroundDraft | null, usage: AiUsage | null): string {
  if (draft?.state === 'pending') return t('backgroundGenerator.creatingBackground')
  const price = usage?.enabled ? t('backgroundGenerator.credits', { count: usage.cost }) : ''
  return t(draft ? 'backgroundGenerator.regenerate' : 'backgroundGenerator.generateBackground') + price
}
