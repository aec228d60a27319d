import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import type { PlanBlock } from '#shared/records/calendar.ts'
import type { SyncStatus } from '#shared/records/device-sync.ts'
import type { Group } from '#shared/records/group.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import type { CalendarUi } from '../navigation/requests.ts'
import { Choice } from '../ui/Choice.tsx'
import { Icon, type IconName } from '../ui/Icon.tsx'
import { Seal } from '../ui/Seal.tsx'
import { remember, remembered } from '../view/window-storage.ts'
import { AddForm } from './AddForm.tsx'
import { SidebarFoot } from './SidebarFoot.tsx'
import { TodayPlan } from './TodayPlan.tsx'
import { UNGROUPED, useVeskDrag } from './use-vesk-drag.ts'
import { VeskList } from './VeskList.tsx'
import './sidebar.css'

export interface WorkspaceListProps {
  workspaces: WorkspaceView[]
  groups: Group[]
  /** The displayed vesk or group; null on other pages. */
  selectedId: string | null
  itemsKind: 'task' | 'note' | null
  calendarSelected: boolean
  trashSelected: boolean
  inSession: boolean
  /** Everything but the settings button is disabled. */
  preparing: boolean
  planBlocks: PlanBlock[]
  /** Whether today's plan has been read. Only then can the day be called empty. */
  planKnown: boolean
  now: number
  calendar: CalendarUi
  unsyncedCount: number
  sync: SyncStatus | null
  /** Shown at the very bottom. */
  account: ReactNode
  /** Receives the element into which other pages render their part of the sidebar. */
  navigationRef: (slot: HTMLElement | null) => void
  onOpenWorkspaces: () => void
  onOpenCalendar: () => void
  onOpenItems: (kind: 'task' | 'note', itemId?: string) => void
  onOpenTrash: () => void
  onSelect: (id: string) => void
  newVeskRequests: number
  /** Both return true on success. Otherwise the typed name stays. */
  onCreate: (name: string) => Promise<boolean>
  onCreateGroup: (name: string) => Promise<boolean>
  onCreated: () => void
  onAssign: (workspaceId: string, groupId: string | null) => Promise<unknown>
  onRetrySync: () => void
  onConnectCalendar: () => void
  onOpenConflicts: () => void
}

const VIEW_KEY = 'orvanel.sidebarView'

/** The sidebar of the main window: the pages, the vesks and the notices. */
export function WorkspaceList(props: WorkspaceListProps) {
  const { itemsKind, calendarSelected, trashSelected, workspaces, groups, selectedId, onSelect } = props
  const [view, setView] = useState(() => (remembered(VIEW_KEY) === 'list' ? 'list' : 'today'))
  const drag = useVeskDrag(workspaces, groups, props.onAssign)
  const onVesks = !itemsKind && !calendarSelected && !trashSelected

  const pages: [IconName, label: string, current: boolean, open: () => void][] = [
    ['list', t('common.vesk'), onVesks, props.onOpenWorkspaces],
    ['calendar', t('common.calendar'), calendarSelected, props.onOpenCalendar],
    ['task', t('common.tasks'), itemsKind === 'task', () => props.onOpenItems('task')],
    ['note', t('common.notes'), itemsKind === 'note', () => props.onOpenItems('note')],
    ['trash', t('trashView.title'), trashSelected, props.onOpenTrash],
  ]

  // Otherwise the calendar's month would be scrolled out of view after a long list of vesks.
  const scroller = useRef<HTMLDivElement>(null)
  const page = pages.findIndex(([, , current]) => current)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each page has its own part of the sidebar
  useLayoutEffect(() => {
    if (scroller.current) scroller.current.scrollTop = 0
  }, [page])

  return (
    <div className="side">
      <div className="side-work" inert={props.preparing}>
        <div className="brand">
          <Seal />
          {t('common.orvanel')}
        </div>
        <nav className="nav" aria-label={t('workspaceList.mainNavigation')}>
          {pages.map(([icon, label, current, open]) => (
            <button type="button" key={icon} aria-current={current ? 'page' : undefined} onClick={open}>
              <Icon name={icon} />
              {label}
            </button>
          ))}
        </nav>

        <div className="scroll" ref={scroller}>
          <div hidden={!onVesks}>
            <Choice
              label={t('common.vesk')}
              className="fill side-view"
              options={[
                { value: 'today', label: t('common.today') },
                { value: 'list', label: t('common.list') },
              ]}
              value={view}
              onChange={next => {
                setView(next)
                remember(VIEW_KEY, next)
              }}
            />
            {view === 'today' ? (
              <TodayPlan {...props} />
            ) : (
              <VeskList
                workspaces={workspaces}
                groups={groups}
                selectedId={selectedId}
                onSelect={onSelect}
                drag={props.inSession ? null : drag}
              />
            )}
            <AddForm
              requests={props.newVeskRequests}
              onCreate={props.onCreate}
              onCreateGroup={props.onCreateGroup}
              onCreated={props.onCreated}
            />
          </div>
          <div ref={props.navigationRef} />
        </div>

        {view === 'list' && drag.from !== null && drag.from !== UNGROUPED && (
          <div className={`side-row ungrouped ${drag.mark(UNGROUPED)}`} {...drag.zone(UNGROUPED)}>
            {t('workspaceList.noGroup')}
          </div>
        )}
        <SidebarFoot {...props} moveError={drag.error} />
      </div>
      <div className="foot">{props.account}</div>
    </div>
  )
}
