import { t } from '#shared/language/translate.ts'
import type { ResumeMaterial, ResumeSession } from '#shared/records/ai.ts'
import { Fold } from '../ui/Fold.tsx'
import { readableAddress } from '../view/readable-address.ts'
import { timeLabel } from './labels.tsx'

interface MaterialsProps {
  session: ResumeSession
  onOpen: (materialId: string) => void
}

/** The apps, pages and files that this device recorded during a session. */
export const Materials = ({ session: { local, materials, materialsLimited }, onOpen }: MaterialsProps) => (
  <div className="resume-materials">
    <h4>{t('resumePanel.materialsUsedDuringThisSession')}</h4>
    {materials.length === 0 && (
      <p className="empty">
        {local
          ? t('resumePanel.noActivityMaterialsAreAvailableTheyMayNotHave')
          : t('resumePanel.completedOnAnotherDeviceNoActivityMaterialsAreAvailable')}
      </p>
    )}
    <ul>
      {materials.map(({ id, title, app, url, lastSeenAt, excerpt }) => (
        <li key={id}>
          <div className="resume-line">
            <strong>{title || app || t('resumePanel.untitledMaterial')}</strong>
            <span className="sum">
              {app} {t('resumePanel.observed', { date: timeLabel(lastSeenAt) })}
            </span>
            {url && (
              <button type="button" className="link" onClick={() => onOpen(id)}>
                {t('common.openSource')}
              </button>
            )}
          </div>
          {url && (
            <p className="empty cut" title={readableAddress(url)}>
              {readableAddress(url)}
            </p>
          )}
          {excerpt?.status === 'captured' ? (
            <Excerpt excerpt={excerpt} />
          ) : (
            <p className="empty">{t('resumePanel.noContentExcerptATitleAndAddressDoNot')}</p>
          )}
        </li>
      ))}
    </ul>
    {materialsLimited && <p className="empty">{t('resumePanel.showingOnlyThe4MostRecentMaterials')}</p>}
  </div>
)

function Excerpt({ excerpt }: { excerpt: NonNullable<ResumeMaterial['excerpt']> }) {
  const { observedAt, selection, body, truncated } = excerpt
  const passage = (heading: string, text: string) =>
    text && (
      <>
        <h5>{heading}</h5>
        <p className="resume-text">{text}</p>
      </>
    )
  return (
    <Fold label={t('resumePanel.observedExcerpt')} className="ai-fold">
      <p className="empty">
        {t('resumePanel.partialContentObservedTheCurrentSourceMayDiffer', { date: timeLabel(observedAt) })}
      </p>
      {passage(t('resumePanel.selectedText'), selection)}
      {passage(t('common.content'), body)}
      {!selection && !body && <p>{t('resumePanel.noTextWasCaptured')}</p>}
      {truncated && (
        <p className="empty">{t('resumePanel.thisExcerptWasOnlyPartiallyCapturedOrDisplayed')}</p>
      )}
    </Fold>
  )
}
