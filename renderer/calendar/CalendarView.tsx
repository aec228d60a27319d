import { t } from '#shared/language/translate.ts'
import type { CalendarStatus } from '#shared/records/calendar.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import type { RegisterFlush } from '../navigation/checks.ts'
import type { CalendarFocus } from '../navigation/requests.ts'

/** How the calendar was left, for its next visit; one record for the life of the window. */
export interface CalendarMemory {
  date?: string
  view?: 'day' | 'week' | 'month'
  showTasks?: boolean
  tasksOpen?: boolean
  taskWhere?: string
  tasksOnly?: boolean
  timeScroll?: number
  monthScroll?: number
}

export interface CalendarViewProps {
  status: CalendarStatus | null
  workspaces: WorkspaceView[]
  /** Changes whenever items changed somewhere: a reason to read the tasks again. */
  itemRev: number
  /** Where the page puts its part of the sidebar. */
  navigationTarget: HTMLElement | null
  focus: CalendarFocus | null
  onFocusDone: (id: string) => void
  memory: CalendarMemory
  onCalendarChanged: () => void
  onEdited: () => void
  onFlushReady: RegisterFlush
  onOpenItem: (id: string) => void
  onOpenWorkspace: (id: string) => void
}

/** Events and planned tasks by day, week and month. */
export const CalendarView = (_: CalendarViewProps) => (
  <>
    <header className="head">
      <h1>{t('common.calendar')}</h1>
    </header>
    <p className="empty unbuilt">{t('app.noCalendarPage')}</p>
  </>
)
