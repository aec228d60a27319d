import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '#shared/language/translate.ts'
import { Fold } from '../ui/Fold.tsx'
import { failureText } from '../ui/ipc-error.ts'
import { Notice } from '../ui/Notice.tsx'
import { CurrentItems } from './CurrentItems.tsx'
import { CountLabel } from './labels.tsx'
import { PastRecords } from './PastRecords.tsx'
import { ResumeAiPanel } from './ResumeAiPanel.tsx'
import { useResumeContext } from './use-resume-context.ts'
import './resume.css'

export interface ResumePanelProps {
  workspaceId: string
  /** Changes when items or the running session changed: a reason to read again. */
  revision: string
  onOpenItem: (id: string) => unknown
}

/** What was done in a vesk lately. While it is collapsed, it reads nothing. */
export const ResumePanel = (props: ResumePanelProps) => (
  <section className="resume sheet room-sheet" aria-label={t('resumePanel.recentRecordsAndMaterials')}>
    <Fold label={t('resumePanel.recentRecordsAndMaterials')}>
      <RecentRecords key={props.workspaceId} {...props} />
    </Fold>
  </section>
)

function RecentRecords({ workspaceId, revision, onOpenItem }: ResumePanelProps) {
  const { context, checking, error, setError, reload } = useResumeContext(workspaceId, revision)
  const [itemsOpen, setItemsOpen] = useState(false)
  const [recordsOpen, setRecordsOpen] = useState(false)
  const itemList = useRef<HTMLDivElement>(null)

  async function attempt(action: () => unknown) {
    setError('')
    try {
      await action()
    } catch (failure) {
      setError(failureText(failure))
    }
  }

  function showItems() {
    flushSync(() => setItemsOpen(true))
    const heading = itemList.current?.querySelector('button')
    heading?.scrollIntoView({ block: 'start' })
    heading?.focus({ preventScroll: true })
  }

  return (
    <>
      <p className="sum">{t('resumePanel.resumeFromSavedRecordsAndMaterialsNothingIsSent')}</p>
      {error && (
        <Notice wrong>
          {error}{' '}
          <button type="button" className="link" onClick={reload}>
            {t('resumePanel.reload')}
          </button>
        </Notice>
      )}
      {!error && !context && (
        <p className="empty resume-loading" role="status">
          {t('resumePanel.loadingRecentRecords')}
        </p>
      )}
      {context && (
        <>
          <ResumeAiPanel
            key={context.revision}
            context={context}
            checking={checking}
            onOpenItem={onOpenItem}
            onShowItems={showItems}
          />
          <div className="resume-list" ref={itemList}>
            <Fold
              label={<CountLabel text={t('common.currentTasksAndNotes')} count={context.items.length} />}
              open={itemsOpen}
              onToggle={setItemsOpen}
            >
              <CurrentItems context={context} onOpen={id => attempt(() => onOpenItem(id))} />
            </Fold>
          </div>
          <div className="resume-list">
            <Fold
              label={
                <CountLabel text={t('resumePanel.pastRecordsAndMaterials')} count={context.sessions.length} />
              }
              open={recordsOpen}
              onToggle={setRecordsOpen}
              keepMounted
            >
              <PastRecords
                sessions={context.sessions}
                onOpenSource={id => attempt(() => orvanel.activity.openSource(id))}
                onChanged={reload}
                onLeaveRefused={() => setRecordsOpen(true)}
              />
            </Fold>
          </div>
        </>
      )}
    </>
  )
}
