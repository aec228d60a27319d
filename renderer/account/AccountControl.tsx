import { useEffect, useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import type { AccountStatus } from '#shared/records/account.ts'
import type { SyncStatus } from '#shared/records/device-sync.ts'
import { stripIpcError } from '../ui/ipc-error.ts'
import { Notice } from '../ui/Notice.tsx'
import { isMeantElsewhere } from '../ui/pointer.ts'
import { AccountData } from './AccountData.tsx'
import { GoogleMark } from './GoogleMark.tsx'
import { StorageNote } from './StorageNote.tsx'
import { syncLine } from './sync-line.ts'
import { useAccountData } from './use-account-data.ts'
import { useAccountRequests } from './use-account-requests.ts'
import './account.css'

export interface AccountControlProps {
  status: AccountStatus
  /** Null on the entry screen, where no data is loaded. */
  sync: SyncStatus | null
  /** False while the panel is hidden. */
  active?: boolean
}

/** The signed-in user, the sync status and the actions for the account. */
export function AccountControl({ status, sync, active = true }: AccountControlProps) {
  const { state, phase, user, configured, error } = status
  const panel = useRef<HTMLDivElement>(null)
  // One error line for all requests. Each new request clears it.
  const [failure, setFailure] = useState('')
  // By the time the panel is opened again, a message such as that of unsent changes may be wrong.
  useEffect(() => {
    if (!active) setFailure('')
  }, [active])
  const data = useAccountData(status, setFailure)
  const busy = phase !== 'idle' || data.working
  const requests = useAccountRequests(panel, busy, setFailure)
  const isOver = state === 'deleting' || state === 'deleted'

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps a press from moving the focus
    <div className="account" ref={panel} onMouseDown={requests.onMouseDown}>
      {user && <p className="account-name">{user.email ?? t('common.orvanelAccount')}</p>}
      {user && !isOver && !recovery[state] && <SyncLine sync={sync} />}

      {recovery[state] && <Notice wrong>{t(recovery[state])}</Notice>}
      {error && <Notice wrong>{stripIpcError(error)}</Notice>}
      {state === 'needs-login' && (
        <Notice wrong>{t('accountControl.signInAgainYouCanStillUseTheData')}</Notice>
      )}
      {state === 'deleting' && (
        <p>{t('accountControl.checkingWhetherAccountDeletionIsCompleteDataOnThis')}</p>
      )}

      <Actions status={status} working={data.working} requests={requests} onDelete={data.remove} />
      {failure && (
        <div ref={reveal}>
          <Notice wrong>{failure}</Notice>
        </div>
      )}
      {user && !isOver && !recovery[state] && (
        // Hidden, not unmounted, to keep the text typed to confirm a deletion.
        <div hidden={busy}>
          <AccountData
            status={status}
            lastSyncedAt={sync?.lastSyncedAt}
            active={active}
            onExport={data.exportData}
            onDelete={data.remove}
          />
        </div>
      )}

      {!configured && state !== 'deleting' && (
        <Notice wrong>{t('accountControl.signInIsNotConfiguredInThisApp')}</Notice>
      )}
      {state !== 'signed-out' && !isOver && !recovery[state] && (
        <StorageNote syncs={sync?.configured ?? false} />
      )}
      {data.notice && <Notice className="account-exported">{data.notice}</Notice>}
    </div>
  )
}

const reveal = (message: HTMLElement | null) => message?.scrollIntoView({ block: 'nearest' })

/** The messages for states in which the data can't be shown. The user can then only return to the sign-in. */
const recovery = {
  'storage-error': 'accountControl.yourSignInInformationNeedsAttentionYourExistingData',
  deleted: 'accountControl.thisAccountWasDeletedOnAnotherDeviceAndIs',
  'profile-error': 'accountControl.couldNotOpenYourDataYourExistingDataHas',
  'signed-out': null,
  'signed-in': null,
  'needs-login': null,
  deleting: null,
} as const satisfies Record<AccountStatus['state'], unknown>

function SyncLine({ sync }: { sync: SyncStatus | null }) {
  const rejectedUploads = sync?.configured ? sync.rejectedUploads : 0
  return (
    <p className="sum">
      <span title={sync?.lastError ? stripIpcError(sync.lastError) : undefined}>{syncLine(sync)}</span>
      {rejectedUploads > 0 && (
        <span title={t('accountControl.theServerRejectedTheseChangesTheAffectedRowsWere')}>
          {t('accountControl.rejected', { rejectedUploads })}
        </span>
      )}
    </p>
  )
}

interface ActionsProps {
  status: AccountStatus
  /** True while an export or a deletion that was started here is running. */
  working: boolean
  requests: ReturnType<typeof useAccountRequests>
  onDelete: () => void
}

function Actions({ status, working, requests, onDelete }: ActionsProps) {
  const { state, phase, user, configured, deletionRecoverable } = status
  if (phase === 'restarting') {
    return <p role="status">{t('accountControl.yourAccountChangeIsSavedQuitAndReopenOrvanel')}</p>
  }
  if (phase !== 'idle' || working) {
    return (
      <div className="account-actions">
        <p role="status">{progress(status)}</p>
        {!working && phase !== 'deleting' && (
          <button type="button" className="btn account-cancel" onClick={requests.cancel}>
            {t('common.cancel')}
          </button>
        )}
      </div>
    )
  }
  if (state === 'deleting') {
    return (
      <div className="account-actions">
        <button type="button" className="btn" onClick={onDelete}>
          {t('accountControl.checkDeletionAgain')}
        </button>
        {deletionRecoverable && (
          <button type="button" className="btn" onClick={requests.signOut}>
            {t('accountControl.returnToSignInKeepLocalData')}
          </button>
        )}
      </div>
    )
  }
  return (
    <div className="account-actions">
      {state !== 'storage-error' && state !== 'deleted' && (
        <button
          type="button"
          className={user ? 'btn' : 'btn main google'}
          disabled={!configured}
          onClick={requests.signIn}
        >
          {user ? (
            t('accountControl.signInAgain')
          ) : (
            <>
              <GoogleMark />
              {t('accountControl.continueWithGoogle')}
            </>
          )}
        </button>
      )}
      {(user || recovery[state]) && (
        // “Cancel” was there while signing in, and may be pressed twice. The key keeps them from being one element.
        <button
          type="button"
          key="sign-out"
          className="btn"
          onClick={click => isMeantElsewhere(click, '.btn:not(.account-cancel)') || requests.signOut()}
        >
          {recovery[state] ? t('accountControl.returnToSignIn') : t('accountControl.signOut')}
        </button>
      )}
    </div>
  )
}

function progress({ state, phase }: AccountStatus): string {
  if (phase === 'authorizing') return t('accountControl.signingIn')
  if (phase === 'deleting' || state === 'deleting') return t('accountControl.checkingAccountDeletion')
  return t('accountControl.checkingUnsavedWork')
}
