import { t } from '#shared/language/translate.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'

export interface TrashViewProps {
  workspaces: WorkspaceView[]
}

/** What was deleted in the last thirty days. */
export const TrashView = (_: TrashViewProps) => (
  <>
    <header className="head">
      <h1>{t('trashView.title')}</h1>
    </header>
    <p className="empty unbuilt">{t('app.noTrashPage')}</p>
  </>
)
