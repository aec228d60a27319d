import { t } from '#shared/language/translate.ts'
import { Fold } from '../../ui/Fold.tsx'
import { useKeptFocus } from '../../ui/use-kept-focus.ts'
import type { Accounts } from '../model/accounts.ts'
import type { CalendarState } from '../model/state.ts'

type GoogleAccountsProps = Pick<CalendarState, 'accounts' | 'accountAction' | 'busy'> & { actions: Accounts }

export function GoogleAccounts({ accounts, accountAction, busy, actions }: GoogleAccountsProps) {
  const count = accounts.filter(({ email }) => email).length
  const disabled = busy || accountAction !== null
  useKeptFocus(accountAction !== null)
  const label = (
    <span>
      {t('calendarView.googleAccounts')}
      {count > 0 && t('calendarView.label', { count })}
      {accountAction === 'remove' && t('calendarView.disconnecting')}
      {accountAction === 'connect' && t('calendarView.connectingInBrowser')}
    </span>
  )
  return (
    <Fold className="side-row cal-accounts-fold" label={label}>
      <ul className="cal-accounts">
        {accounts.map(({ id, email, primary, connected, eventsAccess }) => (
          <li key={id}>
            <p className="cut" title={email ?? undefined}>
              {email ?? t('calendarView.disconnectedAccount')}
            </p>
            <p className="sum">
              {t(primary ? 'calendarView.storeTasksAndSessionRecords' : 'calendarView.viewAndEditEvents')}
              {' · '}
              {t(connected && eventsAccess ? 'common.connected' : 'calendarView.connectionRequired')}
            </p>
            <button type="button" className="link" disabled={disabled} onClick={() => actions.connect(id)}>
              {t(connected ? 'calendarView.reconnect' : 'calendarView.connect')}
            </button>
            {!primary && (
              <button
                type="button"
                className="link"
                title={t('calendarView.disconnectFromOrvanelOnlyGoogleEventsArePreserved')}
                disabled={disabled}
                onClick={() => actions.remove(id)}
              >
                {t('common.disconnect')}
              </button>
            )}
          </li>
        ))}
        <li>
          <button
            type="button"
            className="btn"
            disabled={disabled || !accounts.some(({ primary, email }) => primary && email)}
            onClick={() => actions.connect()}
          >
            {t('calendarView.addGoogleAccount')}
          </button>
        </li>
      </ul>
    </Fold>
  )
}
