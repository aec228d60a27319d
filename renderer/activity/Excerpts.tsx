import { t } from '#shared/language/translate.ts'
import type { ActivityContent } from '#shared/records/activity.ts'
import { useRead } from '../ui/use-read.ts'
import { instant } from './format.ts'

interface ExcerptsProps {
  id: string
  /** The excerpts are read again whenever this changes. */
  revision: unknown
  onError: (error: string) => void
}

/** The texts captured during one entry, newest first. */
export function Excerpts({ id, revision, onError }: ExcerptsProps) {
  const { value: excerpts } = useRead(() => orvanel.activity.content(id), [id, revision], { onError })
  if (!excerpts) return null
  return (
    <div className="activity-excerpts">
      {excerpts.length === 0 && (
        <p className="sum">{t('activityPanel.noExcerptsAreStoredPermissionMayNotHaveBeen')}</p>
      )}
      {excerpts.map((excerpt, index) => (
        <section key={excerpt.id}>
          <h3>{instant(excerpt.observedAt)}</h3>
          {excerpt.status === 'captured' ? (
            <CapturedText excerpt={excerpt} older={excerpts[index + 1]} />
          ) : (
            <p className="sum">{whyNotCaptured(excerpt.status)}</p>
          )}
        </section>
      ))}
    </div>
  )
}

function CapturedText({ excerpt, older }: { excerpt: ActivityContent; older?: ActivityContent }) {
  const { body, selection, truncated } = excerpt
  const differs = older?.status === 'captured' && (older.body !== body || older.selection !== selection)
  return (
    <>
      <p className="sum">
        {t('activityPanel.observedTextPartOfTheDocument')}
        {truncated && t('activityPanel.truncatedAtTheCollectionLimit')}
      </p>
      {differs && (
        <p className="sum">{t('activityPanel.theTextOrSelectionDiffersFromThePreviousObservation')}</p>
      )}
      {body ? <pre>{body}</pre> : <p className="empty">{t('activityPanel.noTextCaptured')}</p>}
      <p className="sum">{t('activityPanel.observedSelection')}</p>
      {selection ? <pre>{selection}</pre> : <p className="empty">{t('activityPanel.noSelection')}</p>}
    </>
  )
}

function whyNotCaptured(status: ActivityContent['status']): string {
  if (status === 'permission') return t('activityPanel.textAccessIsNotPermitted')
  if (status === 'unsupported') return t('activityPanel.textCollectionIsNotSupportedForThisDocument')
  return t('activityPanel.couldNotReadTheTextCheckWhetherTheDocument')
}
