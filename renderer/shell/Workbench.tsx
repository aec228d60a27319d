import { useEffect, useState } from 'react'
import { dateKey } from '#shared/dates/date-key.ts'
import { t } from '#shared/language/translate.ts'
import type { AccountStatus } from '#shared/records/account.ts'
import { LeaveNotice } from '../drafts/LeaveNotice.tsx'
import { LostDraftDialog } from '../drafts/LostDraftNotice.tsx'
import { HistoryControls } from '../navigation/HistoryControls.tsx'
import { currentVisit } from '../navigation/history.ts'
import type { CalendarUi, ConnectionsRequest } from '../navigation/requests.ts'
import { SIDEBAR_BUTTON_ID, SIDEBAR_ID } from '../navigation/sidebar-ids.ts'
import { SettingsPanel } from '../settings/SettingsPanel.tsx'
import { WorkspaceList } from '../sidebar/WorkspaceList.tsx'
import { classes } from '../ui/classes.ts'
import { focusHeading, isFocusLost } from '../ui/focus.ts'
import { Icon } from '../ui/Icon.tsx'
import { keepTabInside } from '../ui/keep-tab-inside.ts'
import { TYPING } from '../ui/keys.ts'
import { Notice } from '../ui/Notice.tsx'
import { SIDEBAR } from '../ui/pane-width.ts'
import { Splitter } from '../ui/Splitter.tsx'
import { useKeptFocus } from '../ui/use-kept-focus.ts'
import { usePaneWidth } from '../ui/use-pane-width.ts'
import { MainRegion } from './MainRegion.tsx'
import type { MainWindow } from './main-window.ts'
import { SettingsEntry } from './SettingsEntry.tsx'
import { sidebarShown, toggleSidebar } from './sidebar-state.ts'
import { BOARD_DETAIL, SIDEBAR_KEYS } from './window-keys.ts'
import { busy, type WindowState, withoutOverlay } from './window-state.ts'
import './shell.css'

/** How long the page takes to fade in when a session begins or ends. */
const CROSS_MS = 280

interface WorkbenchProps {
  main: MainWindow
  state: WindowState
  account: AccountStatus
}

/** The layout of the main window: the sidebar, the page of the current visit, and the dialogs over both. */
export function Workbench({ main, state, account }: WorkbenchProps) {
  const { store, openers, sessions, calendar } = main
  const { mainView, selectedId, itemKind } = currentVisit(state.history).route
  const [sidebarSlot, setSidebarSlot] = useState<HTMLElement | null>(null)
  const sidebarWidth = usePaneWidth(SIDEBAR)
  const crossing = useCrossing(state.sessionChanges)
  useKeptFocus(busy(state))
  useHeadingFocus(state.restoredVisitId, state.sessionChanges)

  const shown = sidebarShown(state)
  const overlay = state.compact && shown
  useOverlayFocus(overlay)
  const calendarUi: CalendarUi = {
    status: state.calendarStatus,
    connecting: state.connecting,
    cancelling: state.cancellingCalendar,
    error: state.calendarError,
  }
  const openSettings = () => store.set({ settingsOpen: true })
  const openConnections = (part: ConnectionsRequest['part']) =>
    store.set({ settingsOpen: true, connectionsRequest: { part } })

  const marks = {
    [orvanel.platform]: true,
    'no-side': !shown,
    'is-compact': state.compact,
    'in-session': state.session !== null,
    'is-crossing': crossing,
  }
  return (
    <div className={`win ${classes(marks)}`}>
      <div className="strip" />
      <div className="window-notices">
        {(['navigationNotice', 'floatingError'] as const).map(
          name =>
            state[name] && (
              <Notice key={name} wrong={name === 'floatingError'}>
                {state[name]}
                <button type="button" className="link" onClick={() => store.set({ [name]: null })}>
                  {t('common.close')}
                </button>
              </Notice>
            ),
        )}
      </div>

      {/* biome-ignore lint/a11y/noStaticElementInteractions: handles Tab for the controls inside */}
      <header className="side-part" data-click-through onKeyDown={overlay ? keepTabInside : undefined}>
        <div className="winnav">
          <SidebarButton
            shown={shown}
            disabled={state.leaving || state.starting}
            onToggle={() => toggleSidebar(store)}
          />
          <HistoryControls />
        </div>

        <div id={SIDEBAR_ID} className="side-region" inert={!shown}>
          <WorkspaceList
            workspaces={state.workspaces}
            groups={state.groups}
            selectedId={mainView === 'vesk' ? selectedId : null}
            itemsKind={mainView === 'items' ? itemKind : null}
            calendarSelected={mainView === 'calendar'}
            trashSelected={mainView === 'trash'}
            inSession={state.session !== null}
            preparing={state.creating ? state.starting || state.leaving : busy(state)}
            planBlocks={state.planBlocks}
            planKnown={state.planDay === dateKey(new Date(state.nowTs))}
            now={state.nowTs}
            calendar={calendarUi}
            unsyncedCount={state.unsynced}
            sync={state.syncStatus}
            navigationRef={setSidebarSlot}
            account={
              <SettingsEntry
                account={account}
                update={state.update}
                open={state.settingsOpen}
                disabled={state.starting || state.navigating}
                onOpen={openSettings}
                onOpenDrafts={() => openConnections('drafts')}
              />
            }
            onOpenWorkspaces={() => openers.openPage('vesk')}
            onOpenCalendar={() => openers.openPage('calendar')}
            onOpenItems={openers.openItems}
            onOpenTrash={() => openers.openPage('trash')}
            onSelect={async id => {
              if (await openers.openVesk(id)) await sessions.claimFirstPick(id)
            }}
            newVeskRequests={state.newVeskRequests}
            onCreate={openers.createVesk}
            onCreateGroup={openers.createGroup}
            onCreated={() => store.set(withoutOverlay(store.get()))}
            onAssign={async (workspaceId, groupId) => {
              await orvanel.groups.assign(workspaceId, groupId)
              await main.lists.refreshWorkspaces()
            }}
            onRetrySync={calendar.retry}
            onConnectCalendar={() => openConnections('calendar')}
            onOpenConflicts={openers.openConflicts}
          />
        </div>
        <Splitter pane={SIDEBAR} {...sidebarWidth} dir={1} label={t('app.sidebarWidth')} />
      </header>

      <MainRegion main={main} account={account} sidebarSlot={sidebarSlot} />

      <SettingsPanel
        open={state.settingsOpen}
        rhythmRequest={state.rhythmRequest}
        connectionsRequest={state.connectionsRequest}
        update={state.update}
        account={account}
        sync={state.syncStatus}
        calendar={calendarUi}
        onConnectCalendar={calendar.connect}
        onCancelCalendar={calendar.cancel}
        onClose={() => store.set({ settingsOpen: false, rhythmRequest: null, connectionsRequest: null })}
      />
      <LostDraftDialog />
      <LeaveNotice />
    </div>
  )
}

interface SidebarButtonProps {
  shown: boolean
  disabled: boolean
  onToggle: () => void
}

function SidebarButton({ shown, disabled, onToggle }: SidebarButtonProps) {
  const label = shown ? t('app.collapseSidebar') : t('app.expandSidebar')
  const keys = SIDEBAR_KEYS[orvanel.platform]
  return (
    <button
      type="button"
      id={SIDEBAR_BUTTON_ID}
      className="icon-btn"
      aria-label={label}
      title={`${label} (${keys.shown})`}
      aria-keyshortcuts={keys.announced}
      aria-controls={SIDEBAR_ID}
      aria-expanded={shown}
      disabled={disabled}
      onClick={onToggle}
    >
      <Icon name={shown ? 'sidebar' : 'sidebarExpand'} />
    </button>
  )
}

/** True while the page fades in after a session has started or ended. */
function useCrossing(sessionChanges: number): boolean {
  const [over, setOver] = useState(0)
  useEffect(() => {
    const timer = setTimeout(() => setOver(sessionChanges), CROSS_MS + 40)
    return () => clearTimeout(timer)
  }, [sessionChanges])
  return over !== sessionChanges
}

/**
 * Focuses the page's heading after a step back or forward, unless the user is typing, or an event has opened and taken
 * the focus. Also after a session has started or ended, which removes the button that was pressed.
 */
function useHeadingFocus(restoredVisitId: string | null, sessionChanges: number): void {
  useEffect(() => {
    if (!restoredVisitId) return
    const frame = requestAnimationFrame(() => {
      if (document.activeElement?.closest(`${TYPING}, .cal-editor`)) return
      if (document.querySelector(`${BOARD_DETAIL}[open]`)) return
      focusHeading()
    })
    return () => cancelAnimationFrame(frame)
  }, [restoredVisitId])
  useEffect(() => {
    if (sessionChanges === 0) return
    const frame = requestAnimationFrame(() => {
      if (isFocusLost()) focusHeading()
    })
    return () => cancelAnimationFrame(frame)
  }, [sessionChanges])
}

/** In a narrow window the sidebar covers the page. Focuses its button when it opens or closes. */
function useOverlayFocus(overlay: boolean): void {
  useEffect(() => {
    if (!overlay) return
    if (!document.activeElement?.closest(`#${SIDEBAR_ID}, ${TYPING}`))
      document.getElementById(SIDEBAR_BUTTON_ID)?.focus()
    return () => {
      requestAnimationFrame(() => {
        const lost = isFocusLost() || !document.activeElement?.checkVisibility()
        if (lost) document.getElementById(SIDEBAR_BUTTON_ID)?.focus()
      })
    }
  }, [overlay])
}
