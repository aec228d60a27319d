import { errorMessage } from '#shared/error-message.ts'
import { t } from '#shared/language/translate.ts'
import type { LeaveHandler } from '#window-api/api.ts'
import { prepareProfileLeave } from '../drafts/leave.ts'
import type { Checks } from '../navigation/checks.ts'
import type { Follower } from './follow.ts'
import type { WindowStore } from './window-state.ts'

interface LeaveDeps {
  store: WindowStore
  checks: Checks
  follower: Follower
}

/** The main window's answer to a leave. After a yes it stands still until the leave is called off or carried out. */
export function createLeaveHandler({ store, checks, follower }: LeaveDeps): LeaveHandler {
  async function objection(...[changingProfile, preserveDrafts, exporting]: Parameters<LeaveHandler>) {
    const { connecting, session, starting, mode } = store.get()
    // Who quits has given up on Google's page.
    if (connecting && !changingProfile && !exporting) await orvanel.calendar.cancelConnect()
    else if (connecting) {
      store.set({ settingsOpen: true })
      return t('app.finishOrCancelTheGoogleCalendarConnection')
    }
    if (changingProfile && (session || starting || mode !== 'running')) {
      return t('app.endOrDiscardTheActiveSessionFirst')
    }
    if (!(await checks.canLeaveImages(exporting ? 'export' : 'profile'))) {
      return exporting ? t('images.exportBusy') : t('images.wait')
    }
    return prepareProfileLeave(preserveDrafts, !changingProfile && !exporting)
  }

  return async (...leave) => {
    follower.beginLeave()
    let reason: string | null
    try {
      reason = await objection(...leave)
    } catch (failure) {
      reason = errorMessage(failure)
    }
    if (reason === null) return { ok: true }
    store.set({ preparing: false })
    return { ok: false, reason }
  }
}
