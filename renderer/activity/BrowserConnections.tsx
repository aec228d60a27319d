import { useState } from 'react'
import { t } from '#shared/language/translate.ts'
import { Fold } from '../ui/Fold.tsx'
import type { Activity } from './use-activity.ts'

/** Pairs browser extensions by a single-use code, and disconnects them. */
export function BrowserConnections({ activity: { state, busy, run } }: { activity: Activity }) {
  const [code, setCode] = useState('')
  const createCode = () => run(async () => setCode(await orvanel.activity.pairCode()))
  const disconnect = () =>
    run(async () => {
      await orvanel.activity.revokeBrowsers()
      setCode('')
    })

  return (
    <Fold label={t('activityPanel.browserConnections')}>
      <div className="activity-settings">
        <p className="sum">
          {t('activityPanel.connectedProfilesEnterThePairingCodeInTheOrvanel', {
            browsers: state?.browsers ?? 0,
          })}
        </p>
        <div className="activity-controls">
          <button type="button" className="btn" disabled={busy} onClick={createCode}>
            {t('activityPanel.createPairingCode')}
          </button>
          <button type="button" className="btn" disabled={!state || busy} onClick={disconnect}>
            {t('activityPanel.disconnectBrowsers')}
          </button>
        </div>
        {code && (
          <label className="activity-field">
            <span className="label">{t('activityPanel.singleUseCodeExpiresIn5Minutes')}</span>
            <input className="field" readOnly value={code} onFocus={({ target }) => target.select()} />
          </label>
        )}
      </div>
    </Fold>
  )
}
