import { useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '#shared/language/translate.ts'
import type { ResumeSession } from '#shared/records/ai.ts'
import { Fold } from '../ui/Fold.tsx'
import { failureText } from '../ui/ipc-error.ts'
import { Notice } from '../ui/Notice.tsx'
import { CurrentItems } from './CurrentItems.tsx'
import { HeldHeight } from './HeldHeight.tsx'
import { CountLabel } from './labels.tsx'
import { PastRecords } from './PastRecords.tsx'
import { ResumeAiPanel } from './ResumeAiPanel.tsx'
import { useResumeContext } from './use-resume-context.ts'
import './resume.css'

export interface ResumePanelProps {
  workspaceId: string
  /** Changes with items and with the running session. The panel then reads again. */
  revision: string
  onOpenItem: (id: string) => unknown
}

/** The recent work in a vesk. While collapsed, it reads nothing, unless a log is being edited in it. */
export function ResumePanel(props: ResumePanelProps) {
  const [open, setOpen] = useState(false)
  const [edited, setEdited] = useState<ResumeSession[]>([])
  return (
    <section className="resume sheet room-sheet" aria-label={t('resumePanel.recentRecordsAndMaterials')}>
      <Fold
        label={t('resumePanel.recentRecordsAndMaterials')}
        open={open}
        onToggle={setOpen}
        keepMounted={edited.length > 0}
      >
        <RecentRecords
          key={props.workspaceId}
          {...props}
          edited={edited}
          onEditing={(record, editing) =>
            setEdited(now => [...now.filter(({ id }) => id !== record.id), ...(editing ? [record] : [])])
          }
          onShow={() => setOpen(true)}
        />
      </Fold>
    </section>
  )
}

interface RecentRecordsProps extends ResumePanelProps {
  /** The records whose logs are being edited. They stay listed even if newer ones replace them or a read fails. */
  edited: ResumeSession[]
  onEditing: (record: ResumeSession, editing: boolean) => void
  onShow: () => void
}

function RecentRecords({ workspaceId, revision, onOpenItem, edited, onEditing, onShow }: RecentRecordsProps) {
  const { context: read, checking, error, setError, reload } = useResumeContext(workspaceId, revision)
  const last = useRef(read)
  useEffect(() => {
    if (read) last.current = read
  }, [read])
  const context = read ?? (edited.length > 0 ? last.current : null)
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
        <p className="empty resume-loading is-loading" role="status">
          {t('resumePanel.loadingRecentRecords')}
        </p>
      )}
      {context && (
        <>
          <HeldHeight>
            <ResumeAiPanel
              key={context.revision}
              context={context}
              checking={checking}
              onOpenItem={onOpenItem}
              onShowItems={showItems}
            />
          </HeldHeight>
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
                sessions={withEdited(context.sessions, edited)}
                onOpenSource={id => attempt(() => orvanel.activity.openSource(id))}
                onChanged={reload}
                onEditing={onEditing}
                onLeaveRefused={() => {
                  onShow()
                  setRecordsOpen(true)
                }}
              />
            </Fold>
          </div>
        </>
      )}
    </>
  )
}

/** The newest first, as they were read: a field that moved would lose the focus. */
function withEdited(sessions: ResumeSession[], edited: ResumeSession[]): ResumeSession[] {
  const pushedOut = edited.filter(({ id }) => !sessions.some(session => session.id === id))
  return [...sessions, ...pushedOut.sort((a, b) => b.stoppedAt.localeCompare(a.stoppedAt))]
}
