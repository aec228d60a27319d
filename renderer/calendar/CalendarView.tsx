import { useEffect, useMemo, useRef, useSyncExternalStore } from 'react'
import { createPortal } from 'react-dom'
import { localInput } from '#shared/dates/wall-clock.ts'
import { t } from '#shared/language/translate.ts'
import type { CalendarStatus } from '#shared/records/calendar.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import { useVisitScroll } from '../navigation/navigation.ts'
import type { CalendarFocus } from '../navigation/requests.ts'
import { Banners, PageNotices, StatusLine } from './Banners.tsx'
import { EventEditor } from './editor/EventEditor.tsx'
import { useDraftTiming } from './editor/use-draft-timing.ts'
import { useReturnFocus } from './editor/use-return-focus.ts'
import { viewDays } from './entries/days.ts'
import { key } from './entries/entry.ts'
import { sourceLooks } from './entries/labels.ts'
import { useGestures } from './gestures/use-gestures.ts'
import { MonthGrid } from './grid/MonthGrid.tsx'
import { TimeGrid } from './grid/TimeGrid.tsx'
import { useGridScroll } from './grid/use-grid-scroll.ts'
import { withResize } from './model/compose.ts'
import { canCreate, shownEditor, zoneOf } from './model/state.ts'
import type { CalendarMemory } from './model/visit-state.ts'
import { SearchForm } from './search/SearchForm.tsx'
import { SearchResults } from './search/SearchResults.tsx'
import { shortcut } from './shortcuts.ts'
import { CalendarSidebar } from './sidebar/CalendarSidebar.tsx'
import { TaskPanel } from './TaskPanel.tsx'
import { Toolbar } from './Toolbar.tsx'
import { useCalendarModel } from './use-calendar-model.ts'
import './calendar.css'

export type { CalendarMemory }

export interface CalendarViewProps {
  status: CalendarStatus | null
  workspaces: WorkspaceView[]
  /** Increases with each change of items. The tasks are then read again. */
  itemRev: number
  /** The running session. Its event is read once it has ended. */
  sessionId: string | null
  /** The element into which the page renders its part of the sidebar. */
  navigationTarget: HTMLElement | null
  focus: CalendarFocus | null
  onFocusDone: (id: string) => void
  memory: CalendarMemory
  onCalendarChanged: () => unknown
  /** Whether a Google account is being connected, here or elsewhere in the window. */
  connecting: boolean
  whileConnecting: (connect: () => Promise<void>) => Promise<void>
  onEdited: () => void
  onOpenItem: (id: string) => void
  onOpenWorkspace: (id: string) => void
}

/** The calendar page: events and planned tasks by day, week and month. Its logic is in `CalendarModel`. */
export function CalendarView(props: CalendarViewProps) {
  const { workspaces, navigationTarget, memory } = props
  const { model, state, arrived, settled } = useCalendarModel(props, () => noteOpener())
  const { view, date, searching, tasksOpen, sources, accounts, resize } = state
  const editor = shownEditor(state)
  const noteOpener = useReturnFocus(editor)
  const { actions, dragged, suppressClick } = useGestures(model)
  const { timeGrid, monthGrid } = useGridScroll(state, memory, arrived)
  const compact = useCompact()

  const results = useRef<HTMLDivElement>(null)
  const taskList = useRef<HTMLDivElement>(null)
  useVisitScroll(results, 'calendar.results', settled)
  useVisitScroll(taskList, 'calendar.tasks', settled && state.unscheduledRead)

  useEffect(() => {
    const listener = (press: KeyboardEvent) => shortcut(press, model)
    window.addEventListener('keydown', listener)
    return () => window.removeEventListener('keydown', listener)
  }, [model])

  const zone = zoneOf(state)
  const now = localInput(new Date(), zone)
  const composed = model.entries
  const grid = {
    days: useMemo(() => viewDays(view, date), [view, date]),
    entries: useMemo(() => withResize(composed, resize), [composed, resize]),
    lookOf: useMemo(() => sourceLooks(sources, accounts), [sources, accounts]),
    zone,
    now,
    selected: editor?.entry ? key(editor.entry) : null,
    dragged,
    draft: useDraftTiming(editor, zone),
    highlight: state.highlight,
    focusedSlot: state.focusedSlot,
    canAdd: canCreate(state),
    loading: state.loading,
    actions,
  }
  const page = { model, state }
  const sidebar = <CalendarSidebar {...page} workspaces={workspaces} today={now.slice(0, 10)} />
  const hasPanel = editor !== null || tasksOpen

  function centre() {
    if (searching) return <SearchResults {...page} ref={results} lookOf={grid.lookOf} />
    return view === 'month' ? (
      <MonthGrid {...grid} ref={monthGrid} date={date} />
    ) : (
      <TimeGrid {...grid} ref={timeGrid} />
    )
  }

  return (
    <div className="cal" onClickCapture={suppressClick}>
      <Toolbar {...page} />
      <StatusLine state={state} />
      <PageNotices {...page} />
      {navigationTarget ? createPortal(sidebar, navigationTarget) : sidebar}
      {searching && <SearchForm {...page} />}
      <Banners {...page} connecting={props.connecting} />
      <div className="cal-body">
        <div className="cal-centre" inert={compact && hasPanel}>
          {centre()}
        </div>
        {hasPanel && (
          <aside
            className="cal-panel"
            aria-label={t(editor ? 'calendarView.eventDetails' : 'calendarView.tasksToSchedule')}
          >
            {editor ? (
              <EventEditor key={editor.requestId} {...page} editor={editor} workspaces={workspaces} />
            ) : (
              <TaskPanel
                {...page}
                ref={taskList}
                workspaces={workspaces}
                compact={compact}
                dragged={dragged}
                actions={actions}
              />
            )}
          </aside>
        )}
      </div>
    </div>
  )
}

function followResize(listener: () => void): () => void {
  window.addEventListener('resize', listener)
  return () => window.removeEventListener('resize', listener)
}

/** True in a narrow window, where the side panel covers the whole page. */
const useCompact = () => useSyncExternalStore(followResize, () => window.innerWidth <= 700)
