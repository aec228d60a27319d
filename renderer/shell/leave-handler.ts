import { errorMessage } from '#shared/error-message.ts'
import { t } from '#shared/language/translate.ts'
import type { LeaveHandler } from '#window-api/api.ts'
import { leaveRefusal, lostDrafts, prepareProfileLeave } from '../drafts/leave.ts'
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
  /** The reason shows as a question of its own. */
  let isAsked = false

  async function objection(...[changingProfile, preserveDrafts, exporting]: Parameters<LeaveHandler>) {
    const { connecting, session, starting, mode } = store.get()
    // Who quits has given up on Google's page.
    if (connecting && isClosing(changingProfile, exporting)) await orvanel.calendar.cancelConnect()
    else if (connecting) {
      store.set({ settingsOpen: true })
      return t('app.finishOrCancelTheGoogleCalendarConnection')
    }
    if (changingProfile && (session || starting || mode !== 'running')) {
      return t('app.endOrDiscardTheActiveSessionFirst')
    }
    const reason = await prepareProfileLeave(preserveDrafts, isClosing(changingProfile, exporting))
    if (reason !== null) return reason
    // Last, since whoever stops uploads for a leave wants it to succeed.
    if (await checks.canLeaveImages(exporting ? 'export' : 'profile')) return null
    isAsked = !exporting
    return exporting ? t('images.exportBusy') : t('images.stillUploading')
  }

  return async (...leave) => {
    follower.beginLeave()
    leaveRefusal.set(null)
    isAsked = false
    let reason: string | null
    try {
      reason = await objection(...leave)
    } catch (failure) {
      reason = errorMessage(failure)
    }
    if (reason === null) return { ok: true }
    store.set({ preparing: false })
    // A refused change of account or export shows beside its button.
    const [changingProfile, , exporting] = leave
    const shown = isAsked || lostDrafts.get() || !isClosing(changingProfile, exporting)
    if (!shown) leaveRefusal.set(reason)
    return { ok: false, reason }
  }
}

const isClosing = (changingProfile: boolean, exporting: boolean) => !changingProfile && !exporting
