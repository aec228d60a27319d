import { t } from '#shared/language/translate.ts'
import type { ConflictView } from '#shared/records/conflict.ts'
import { Icon } from '../ui/Icon.tsx'

export interface ConflictPaneProps {
  /** The open ones, oldest first. */
  conflicts: ConflictView[]
  onOpenItem: (id: string) => void
  onSelectWorkspace: (id: string) => void
  /** Both answer when done; a failure is shown here. */
  onResolve: (id: string) => Promise<void>
  onRestore: (id: string) => Promise<void>
  onClose: () => void
}

/** Edits that met edits from another device. */
export const ConflictPane = ({ onClose }: ConflictPaneProps) => (
  <>
    <header>
      <h2 className="grow">{t('common.conflictingEditsFromAnotherDevice')}</h2>
      <button type="button" className="icon-btn" aria-label={t('common.close')} onClick={onClose}>
        <Icon name="close" />
      </button>
    </header>
    <p className="empty unbuilt">{t('app.noConflictsPage')}</p>
  </>
)
