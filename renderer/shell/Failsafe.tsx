import { Component, type ReactNode } from 'react'
import { t } from '#shared/language/translate.ts'
import { LostDraftNotice } from '../drafts/LostDraftNotice.tsx'
import { useLeaveHandler } from '../drafts/use-leave-handler.ts'
import { Notice } from '../ui/Notice.tsx'
import './failsafe.css'

/** An error boundary. Without it, the window would be blank and, with no leave handler mounted, couldn't be closed. */
export class Failsafe extends Component<{ children: ReactNode }, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError() {
    return { failed: true }
  }

  override render() {
    if (!this.state.failed) return this.props.children
    return <Failure onRetry={() => this.setState({ failed: false })} />
  }
}

function Failure({ onRetry }: { onRetry: () => void }) {
  useLeaveHandler()
  return (
    <main className="failure">
      <Notice wrong>
        <span className="grow">{t('app.couldNotShow')}</span>
        <button type="button" className="btn" onClick={onRetry}>
          {t('common.reload')}
        </button>
      </Notice>
      <LostDraftNotice />
    </main>
  )
}
