import type { ReactNode } from 'react'
import { t } from '#shared/language/translate.ts'
import type { AccountStatus } from '#shared/records/account.ts'
import { LanguageSettings } from '../settings/LanguageSettings.tsx'
import { Notice } from '../ui/Notice.tsx'
import { Seal } from '../ui/Seal.tsx'
import './entry.css'

interface EntryScreenProps {
  account: AccountStatus | null
  /** The start-up is over. The account's actions then replace the loading message. */
  loaded: boolean
  /** The error that stopped the start-up. */
  error: string | null
  onRetry: () => void
  /** The account panel. */
  children: ReactNode
}

/** Shown in the main window until an account's data is open. */
export const EntryScreen = ({ account, loaded, error, onRetry, children }: EntryScreenProps) => (
  <div className="entry">
    <div className="entry-picture" aria-hidden="true" />
    <div className="entry-strip" />
    <main aria-labelledby="entry-title">
      <div className="wordmark">ORVANEL</div>
      <h1 id="entry-title">
        {t('common.orvanel')}
        <Seal size={20} />
      </h1>
      {(!account || account.state === 'signed-out') && (
        <p className="hello">
          {t('app.aPlaceForYourIdeas')}
          <br />
          {t('app.andTimeForYourWork')}
        </p>
      )}
      {loaded && account ? (
        <>
          {children}
          <div className="entry-language">
            <LanguageSettings disabled={account.phase !== 'idle'} />
          </div>
        </>
      ) : error ? (
        <Notice wrong>
          <span className="grow">{t('app.couldNotOpen', { reason: error })}</span>
          <button type="button" className="btn" onClick={onRetry}>
            {t('common.reload')}
          </button>
        </Notice>
      ) : (
        <p role="status">{t('app.openingOrvanel')}</p>
      )}
    </main>
  </div>
)
