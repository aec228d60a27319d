import { t } from '#shared/language/translate.ts'
import { logFailure } from '#shared/log.ts'
import type { AccountStatus } from '#shared/records/account.ts'
import type { UpdateState } from '#shared/records/updates.ts'
import { Icon } from '../ui/Icon.tsx'
import { useRead } from '../ui/use-read.ts'

const KEYS = {
  windows: { shown: 'Ctrl+,', announced: 'Control+,' },
  macos: { shown: '⌘,', announced: 'Meta+,' },
} as const

interface SettingsEntryProps {
  account: AccountStatus
  update: UpdateState | null
  open: boolean
  disabled: boolean
  onOpen: () => void
  onOpenDrafts: () => void
}

/** The bottom of the sidebar: the settings button and the account, with notices about updates, drafts and sign-in. */
export function SettingsEntry({ account, update, open, disabled, onOpen, onOpenDrafts }: SettingsEntryProps) {
  const { user, state } = account
  const keys = KEYS[orvanel.platform]
  const { value: left, setValue: setLeft } = useRead(() => orvanel.drafts.countLeft(), [open])
  return (
    <>
      {update?.status === 'ready' && (
        <button type="button" className="side-row" disabled={disabled} onClick={onOpen}>
          <Icon name="refresh" />
          {t('app.updateReadyToInstall')}
        </button>
      )}
      {!!left && (
        <button
          type="button"
          className="side-row is-quiet"
          title={t('drafts.help')}
          disabled={disabled}
          onClick={() => {
            setLeft(0)
            orvanel.drafts.acknowledge().catch(logFailure('acknowledging drafts'))
            onOpenDrafts()
          }}
        >
          {t('drafts.left', { left })}
        </button>
      )}
      {state === 'needs-login' && <p className="late side-login">{t('app.signInAgain')}</p>}
      <div className="side-account">
        <button
          type="button"
          className="side-row"
          aria-haspopup="dialog"
          aria-expanded={open}
          aria-keyshortcuts={keys.announced}
          title={`${t('common.settings')} (${keys.shown})`}
          disabled={disabled}
          onClick={onOpen}
        >
          <Icon name="settings" />
          {t('common.settings')}
        </button>
        {user && (
          <span className="count cut" title={user.email ?? undefined}>
            {user.name || user.email || t('common.orvanelAccount')}
          </span>
        )}
      </div>
    </>
  )
}
