import type { AccountManager } from '#main/account/account-manager.ts'
import type { AuthConfig } from '#main/account/configuration.ts'
import { requireToken } from '#main/account/require-token.ts'
import type { Queryable } from '#main/database/queryable.ts'
import { mappings } from './mappings.ts'
import { RemoteCalendar } from './remote-calendar.ts'
import { CalendarRoute, selectCalendarServer } from './route.ts'
import { type ServerCalendarDeps, ServerCalendarManager } from './server-manager.ts'

export interface CalendarServerDeps extends Pick<ServerCalendarDeps, 'kv' | 'legacy' | 'openUrl'> {
  db: Queryable
  config: Pick<AuthConfig, 'apiUrl' | 'powersyncUrl'> | null
  account(): Pick<AccountManager, 'start' | 'status' | 'accessToken'> | null
}

/** The services for the profile's calendar server; null when it has none. */
export async function buildCalendarServer({ db, config, account, kv, legacy, openUrl }: CalendarServerDeps) {
  const origin = await selectCalendarServer(kv, config?.apiUrl)
  if (!origin) return null
  const remote = new RemoteCalendar({
    url: origin,
    accessToken() {
      // Not awaited: offline, the start takes half a minute, and the token waits for it if necessary.
      void account()?.start()
      return requireToken(account(), 'signInToYourOrvanelAccountAgain')
    },
  })
  const route = new CalendarRoute({ remote, kv, origin })
  const manager = new ServerCalendarManager({
    remote,
    route,
    legacy,
    kv,
    mappings: () => mappings(db),
    canUpload: Boolean(config?.powersyncUrl),
    openUrl,
  })
  return { remote, route, manager }
}
