import { errorMessage } from '#shared/error-message.ts'
import { refusalText } from '#shared/language/refusal.ts'
import type { ScheduleAccount } from '#shared/records/calendar.ts'
import { failureText } from '../../ui/ipc-error.ts'
import { accountOf } from '../entries/labels.ts'
import type { CalendarModel } from './calendar-model.ts'
import { hasEventsAccess } from './state.ts'
import { withoutUnlisted } from './visit-state.ts'

const CANCELLED = refusalText('googleCalendarConnectionWasCancelled')

/** Connects and disconnects Google accounts. Reads pause meanwhile, and everything is read again afterwards. */
export class Accounts {
  readonly #model: CalendarModel

  constructor(model: CalendarModel) {
    this.#model = model
  }

  /** Reconnects an account, or by default connects a new one. */
  connect(id?: string): Promise<void> {
    const model = this.#model
    const { schedule, calendar } = model.api
    return this.#accountAction('connect', async () => {
      await model.host.whileConnecting(async () => {
        await (id === 'primary' ? calendar.connectEvents() : schedule.connectAccount(id))
      })
      // No longer a connection that can be cancelled: a server that doesn't answer must not keep the app from being quit.
      if (id === 'primary') await model.host.onCalendarChanged()
      // While another account can't be read, an earlier version's list still counts, and would hide the new calendars.
      if (!id) model.set({ selected: withoutUnlisted(model.state.selected, model.state.sources) })
    })
  }

  remove(id: string): Promise<void> {
    const model = this.#model
    return this.#accountAction('remove', async () => {
      await model.api.schedule.removeAccount(id)
      model.reader.invalidateBrowsing()
      const { accounts, sources, shown, accountErrors } = model.state
      const { [id]: _, ...otherErrors } = accountErrors
      const gone = new Set(sources.filter(source => accountOf(source) === id).map(source => source.id))
      model.set({
        accounts: accounts.filter(account => account.id !== id),
        accountErrors: otherErrors,
        sources: sources.filter(source => !gone.has(source.id)),
        shown: shown && { ...shown, entries: shown.entries.filter(entry => !gone.has(entry.calendarId)) },
      })
    })
  }

  readonly cancelConnection = async (): Promise<void> => {
    this.#model.set({ cancelling: true })
    try {
      await this.#model.api.calendar.cancelConnect()
    } catch (failure) {
      this.#model.set({ error: failureText(failure) })
    }
    this.#model.set({ cancelling: false })
  }

  /** Reads the window's status again if the accounts show that it is outdated, as after being offline. */
  checkStatus(accounts: ScheduleAccount[]): void {
    if (hasEventsAccess(accounts) && !this.#model.state.status?.eventsAccess) this.#readStatus()
  }

  async #accountAction(accountAction: 'connect' | 'remove', work: () => Promise<void>): Promise<void> {
    const model = this.#model
    // Only a removal closes the editor, since it may remove its calendar. Connecting keeps it, to save it afterwards.
    if (accountAction === 'remove' && !(await model.canLeave())) return
    if (model.state.accountAction) return
    model.reader.interrupt()
    model.set({ accountAction, error: null })
    if (accountAction === 'remove') model.editor.dismiss()
    let error: string | null = null
    try {
      await work()
    } catch (failure) {
      if (!errorMessage(failure).includes(CANCELLED)) error = failureText(failure)
    }
    model.set({ accountAction: null })
    model.refresh()
    model.set({ error })
    await this.#readStatus()
  }

  async #readStatus(): Promise<void> {
    try {
      await this.#model.host.onCalendarChanged()
    } catch {
      // Ignored: the window reads the status again within half a minute.
    }
  }
}
