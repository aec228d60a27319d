import { t } from '#shared/language/translate.ts'
import type { CalendarSource, ScheduleAccount } from '#shared/records/calendar.ts'
import { failureText } from '../../ui/ipc-error.ts'
import { accountOf } from '../entries/labels.ts'
import type { CalendarApi } from './calendar-model.ts'

/** The accounts and calendars of a read, with the errors of accounts so far. */
export interface Listing {
  accounts: ScheduleAccount[]
  sources: CalendarSource[]
  errors: Record<string, string>
}

/** Lists each account's calendars. If an account fails, its calendars in `held` stay, read-only. */
export async function listCalendars(
  schedule: CalendarApi['schedule'],
  accounts: ScheduleAccount[],
  held: CalendarSource[],
  isActive: () => boolean,
): Promise<Listing> {
  const sources: CalendarSource[] = []
  const errors: Listing['errors'] = {}
  for (const { id, email, primary, connected, eventsAccess } of accounts) {
    if (!isActive()) break
    if (connected && eventsAccess) {
      try {
        sources.push(...(await schedule.calendars(id)))
      } catch (failure) {
        errors[id] = failureText(failure)
      }
    } else if (email && !(primary && connected)) errors[id] = t('calendarView.reconnectYourGoogleAccount')
  }
  const kept = held.filter(source => accountOf(source) in errors)
  return { accounts, sources: [...sources, ...kept.map(source => ({ ...source, writable: false }))], errors }
}

/** Google's id of a calendar, which is the same in each account that has it. */
export const googleCalendarOf = ({ providerId, id }: CalendarSource): string => providerId ?? id

/** One source for each Google calendar in `ids`, preferably from an account without errors, and writable. */
export function chooseCalendars({ sources, errors }: Listing, ids: string[]): CalendarSource[] {
  const score = (source: CalendarSource) => (accountOf(source) in errors ? 0 : 2) + (source.writable ? 1 : 0)
  const chosen = new Map<string, CalendarSource>()
  for (const source of sources.filter(({ id }) => ids.includes(id))) {
    const calendar = googleCalendarOf(source)
    const rival = chosen.get(calendar)
    if (!rival || score(source) > score(rival)) chosen.set(calendar, source)
  }
  return [...chosen.values()]
}
