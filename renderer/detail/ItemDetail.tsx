import type { ReactNode } from 'react'
import { t } from '#shared/language/translate.ts'
import type { ConflictView } from '#shared/records/conflict.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import type { RegisterFlush } from '../shell/checks.ts'
import { Icon } from '../ui/Icon.tsx'

export interface ItemDetailProps {
  /** One detail shows one item for its whole life. */
  itemId: string
  workspaces: WorkspaceView[]
  /** Each change is a reason to read the item again. */
  rev?: number
  /** Inside another screen: the head carries the buttons back and forward. */
  embedded?: boolean
  /** Fills a floating window. */
  floating?: boolean
  fullPage?: boolean
  /** More controls for the head. */
  headerActions?: ReactNode
  conflict?: ConflictView | null
  onOpenConflicts?: () => void
  onChanged?: () => void
  onClose: () => void
  /** The item is gone; without this, `onClose` serves. */
  onUnavailable?: () => void
  onKindChanged?: (kind: 'task' | 'note') => void
  /** Without this, other items open in floating windows. */
  onOpenItem?: (id: string) => void
  onFlushReady?: RegisterFlush
  onFullPage?: () => void
  onOpenCalendar?: () => void
}

/** A task or a note, open for reading and writing. */
export const ItemDetail = ({ onClose }: ItemDetailProps) => (
  <header>
    <span className="grow" />
    <button type="button" className="icon-btn" aria-label={t('common.close')} onClick={onClose}>
      <Icon name="close" />
    </button>
  </header>
)
