import { useEffect, useRef, useState } from 'react'
import { type MessageKey, t } from '#shared/language/translate.ts'
import type { AccountStatus } from '#shared/records/account.ts'
import type { SyncStatus } from '#shared/records/device-sync.ts'
import type { UpdateState } from '#shared/records/updates.ts'
import { ActivityPanel } from '../activity/ActivityPanel.tsx'
import type { LeaveCheck } from '../drafts/leave.ts'
import { useNavigation } from '../navigation/navigation.ts'
import type { CalendarUi, ConnectionsRequest, RhythmRequest } from '../navigation/requests.ts'
import { RhythmSettings } from '../session/RhythmSettings.tsx'
import { Dialog } from '../ui/Dialog.tsx'
import { Icon, type IconName } from '../ui/Icon.tsx'
import { AppearanceSection } from './AppearanceSection.tsx'
import { ConnectionsSection } from './ConnectionsSection.tsx'
import { ShortcutsSection } from './ShortcutsSection.tsx'
import { UpdatesSection } from './UpdatesSection.tsx'
import './settings.css'

export interface SettingsPanelProps {
  open: boolean
  rhythmRequest: RhythmRequest | null
  connectionsRequest: ConnectionsRequest | null
  update: UpdateState | null
  account: AccountStatus
  sync: SyncStatus | null
  calendar: CalendarUi
  onConnectCalendar: () => Promise<void>
  onCancelCalendar: () => void
  onClose: () => void
}

const sections = [
  { name: 'rhythms', label: 'common.rhythms', icon: 'repeat' },
  { name: 'activity', label: 'settingsPanel.activity', icon: 'clock' },
  { name: 'connections', label: 'settingsPanel.connections', icon: 'link' },
  { name: 'appearance', label: 'settingsPanel.appearance', icon: 'sunMoon' },
  { name: 'shortcuts', label: 'settingsPanel.shortcuts', icon: 'keyboard' },
  { name: 'updates', label: 'settingsPanel.updates', icon: 'refresh' },
] as const satisfies { name: string; label: MessageKey; icon: IconName }[]

type SettingsSection = (typeof sections)[number]['name']

/** The settings dialog. */
export function SettingsPanel(props: SettingsPanelProps) {
  const { open, rhythmRequest, connectionsRequest, update, account, sync, calendar, onClose } = props
  const [chosen, setChosen] = useState<SettingsSection>('connections')
  const closeButton = useRef<HTMLButtonElement>(null)
  const calendarPart = useRef<HTMLElement>(null)
  const sectionCheck = useRef<LeaveCheck | null>(null)
  const navigating = useNavigation()?.navigating ?? false
  const busy = account.phase !== 'idle'
  // While the account is being changed, its section is shown.
  const section = busy ? 'connections' : chosen

  const [wasOpen, setWasOpen] = useState(false)
  if (open !== wasOpen) {
    setWasOpen(open)
    if (open) setChosen(connectionsRequest ? 'connections' : firstSection(rhythmRequest, update))
  }
  useEffect(() => {
    if (open) closeButton.current?.focus()
  }, [open])
  // A leave that the running connection refuses shows it, also if another section is open.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only for each new request
  useEffect(() => {
    if (connectionsRequest) void leaveSection(() => setChosen('connections'))
  }, [connectionsRequest])
  // The calendar is at the end of its section, so its button and messages may be below the visible part.
  useEffect(() => {
    if (!open || !(connectionsRequest?.part === 'calendar' || calendar.connecting || calendar.error)) return
    const part = calendarPart.current!
    // What is above it may still be loading and push it down. From the user's first action on, nothing scrolls.
    const resized = new ResizeObserver(() => part.scrollIntoView({ block: 'nearest' }))
    const acted = new AbortController()
    const stop = () => {
      resized.disconnect()
      acted.abort()
    }
    resized.observe(part.parentElement!)
    for (const type of ['wheel', 'pointerdown', 'keydown']) {
      window.addEventListener(type, stop, { capture: true, signal: acted.signal })
    }
    return stop
  }, [open, connectionsRequest, calendar.connecting, calendar.error])

  /** Calls `goOn`, unless the section has unsaved changes. It then shows a message. */
  async function leaveSection(goOn: () => void) {
    if (busy || navigating || (await sectionCheck.current?.())) return
    goOn()
  }
  const close = () => leaveSection(onClose)
  function onLeaveReady(check: LeaveCheck) {
    sectionCheck.current = check
    return () => {
      if (sectionCheck.current === check) sectionCheck.current = null
    }
  }

  return (
    <Dialog label={t('common.settings')} className="set" open={open} onClose={close}>
      <div className="set-sheet" inert={navigating}>
        <nav aria-label={t('settingsPanel.settingsSections')}>
          <h1>{t('common.settings')}</h1>
          {sections.map(({ name, label, icon }) => (
            <button
              key={name}
              type="button"
              className={`side-row ${name === section ? 'is-on' : ''}`}
              aria-pressed={name === section}
              disabled={busy}
              onClick={() => leaveSection(() => setChosen(name))}
            >
              <Icon name={icon} />
              {t(label)}
            </button>
          ))}
        </nav>
        <div className="pane">
          {open && chosen === 'rhythms' && (
            <div hidden={section !== 'rhythms'} inert={busy}>
              <RhythmSettings
                key={rhythmRequest?.key}
                create={rhythmRequest?.create ?? false}
                onLeaveReady={onLeaveReady}
              />
            </div>
          )}
          {open && chosen === 'activity' && (
            <div hidden={section !== 'activity'} inert={busy}>
              <ActivityPanel onLeaveReady={onLeaveReady} />
            </div>
          )}
          <div hidden={section !== 'connections'}>
            <ConnectionsSection
              active={open && section === 'connections' && !busy}
              account={account}
              sync={sync}
              calendar={calendar}
              calendarPart={calendarPart}
              onConnect={props.onConnectCalendar}
              onCancel={props.onCancelCalendar}
            />
          </div>
          <div hidden={section !== 'appearance'}>
            <AppearanceSection active={open} busy={busy} />
          </div>
          <div hidden={section !== 'shortcuts'}>
            <ShortcutsSection />
          </div>
          <div hidden={section !== 'updates'}>
            <UpdatesSection update={update} busy={busy} />
          </div>
        </div>
        <button
          type="button"
          ref={closeButton}
          className="icon-btn close"
          aria-label={t('common.close')}
          title={t('settingsPanel.closeEsc')}
          disabled={busy}
          onClick={close}
        >
          <Icon name="close" />
        </button>
      </div>
    </Dialog>
  )
}

function firstSection(rhythmRequest: RhythmRequest | null, update: UpdateState | null): SettingsSection {
  if (rhythmRequest) return 'rhythms'
  return update?.status === 'ready' ? 'updates' : 'connections'
}
