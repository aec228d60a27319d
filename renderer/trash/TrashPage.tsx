import { t } from '#shared/language/translate.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'

export interface TrashPageProps {
  workspaces: WorkspaceView[]
}

/** What was deleted in the last thirty days. */
export const TrashPage = (_: TrashPageProps) => (
  <>
    <header className="head">
      <h1>{t('trashView.title')}</h1>
    </header>
    <p className="empty unbuilt">{t('app.noTrashPage')}</p>
  </>
)
