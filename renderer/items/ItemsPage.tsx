import { t } from '#shared/language/translate.ts'
import type { Group } from '#shared/records/group.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import type { RegisterFlush } from '../shell/checks.ts'
import type { NoteViewConfig } from '../view/note-view.ts'
import type { TaskViewConfig } from '../view/task-view.ts'

/** Where each list was scrolled to, by screen; kept as long as the window. */
export type ScrollMemory = Map<string, { top: number; left: number }>

export interface ItemsPageProps {
  kind: 'task' | 'note'
  workspaces: WorkspaceView[]
  groups?: Group[]
  view?: TaskViewConfig
  onView?: (next: TaskViewConfig) => void
  noteView?: NoteViewConfig
  onNoteView?: (next: NoteViewConfig) => void
  /** Changes whenever items changed somewhere: a reason to read again. */
  itemRev: number
  openItemId: string | null
  onOpenItem: (id: string) => void
  /** Reports each write of this page. */
  onEdited: () => void
  /** The window's clock; without one the page reads its own. */
  now?: number
  onFlushReady?: RegisterFlush
  scrollMemory?: ScrollMemory
  /** Shown in place of the page's own notice. */
  notice?: string | null
  onOpenCalendar?: () => void
  /** Where the page puts its part of the sidebar. */
  navigationTarget?: HTMLElement | null
  /** Inside a card of a board, which shows one vesk only. */
  embedded?: boolean
  workspaceScope?: string
}

/** The tasks or the notes, as their view says. */
export const ItemsPage = ({ kind }: ItemsPageProps) => (
  <header className="head">
    <h1>{t(kind === 'task' ? 'common.tasks' : 'common.notes')}</h1>
  </header>
)
