import { refusal, refusalText } from '#shared/language/refusal.ts'
import type { CalendarStatus } from '#shared/records/calendar.ts'
import type { DedupeReport, ProbeStep } from '../connection.ts'
import type { KeyValueStore } from '../google/types.ts'
import { type CalendarManager, currentZone, KV_EVENTS_ACCESS, type MigrationAccess } from '../manager.ts'
import { waitForConsent, withCalendarConsent } from './consent.ts'
import type { CalendarMapping, RemoteCalendar, ServerCalendarStatus } from './remote-calendar.ts'
import type { CalendarRoute } from './route.ts'

export const UPLOAD_REQUIRED = refusalText('calendarOnAllDevicesNeedsDataSync')

export interface ServerCalendarDeps {
  remote: RemoteCalendar
  route: CalendarRoute
  /** The device's own connection. */
  legacy: Pick<
    CalendarManager,
    'status' | 'migrationAccess' | 'connect' | 'connectEvents' | 'probe' | 'dedupe'
  >
  kv: KeyValueStore
  mappings(): Promise<CalendarMapping[]>
  /** The server writes the events of uploaded rows, so the move needs device sync. */
  canUpload: boolean
  openUrl(address: string): Promise<void>
}

/** The calendar connection of an account with a calendar server: its status, and the permanent move to that server. */
export class ServerCalendarManager {
  private readonly deps: ServerCalendarDeps
  private connecting: Promise<CalendarStatus> | null = null

  constructor(deps: ServerCalendarDeps) {
    this.deps = deps
  }

  async status(): Promise<CalendarStatus> {
    const { route, legacy, canUpload } = this.deps
    const status = await route.refresh()
    if (route.isOnServer) {
      if (!canUpload) throw new Error(UPLOAD_REQUIRED)
      await this.rememberEvents(status)
      return view(status)
    }
    return {
      ...legacy.status(),
      mode: 'local',
      canMigrate: canUpload,
      ...(!canUpload && { migrationUnavailableReason: UPLOAD_REQUIRED }),
    }
  }

  /** Starts the move or, after it, a new consent for the server. */
  connect(signal?: AbortSignal): Promise<CalendarStatus> {
    return this.connectOnce(false, signal)
  }

  connectEvents(signal?: AbortSignal): Promise<CalendarStatus> {
    const { route, legacy } = this.deps
    return route.run(
      () => legacy.connectEvents(signal),
      () => this.connectOnce(true, signal),
    )
  }

  async pendingCount(): Promise<number> {
    return (await this.deps.route.refresh()).pending
  }

  probe(): Promise<ProbeStep[]> {
    const { route, legacy } = this.deps
    return route.run(
      () => legacy.probe(),
      () => this.probeServer(),
    )
  }

  dedupe(): Promise<DedupeReport[]> {
    const { route, legacy } = this.deps
    return route.run(
      () => legacy.dedupe(),
      () => Promise.reject(refusal('serverCalendarCleanUp')),
    )
  }

  private connectOnce(eventsAccess: boolean, signal?: AbortSignal): Promise<CalendarStatus> {
    this.connecting ??= this.deps.route
      .whileConnecting(() => this.connectServer(eventsAccess, signal))
      .finally(() => {
        this.connecting = null
      })
    return this.connecting
  }

  private async connectServer(eventsAccess: boolean, signal?: AbortSignal): Promise<CalendarStatus> {
    signal?.throwIfAborted()
    const before = await this.deps.route.refresh(signal)
    if (!this.deps.canUpload) throw new Error(UPLOAD_REQUIRED)
    if (isConnected(before) && !eventsAccess) return view(before)
    if (before.state === 'no-credentials') throw refusal('theCalendarServerHasNoOAuthClient')

    const { status, access } =
      before.state === 'prepared'
        ? { status: before, access: await this.stopLocalWork(signal) }
        : await this.consent(before, eventsAccess || (!before.enabled && (await this.hadEvents())), signal)
    const after = access ? await this.activate(access) : status
    if (!isConnected(after)) throw refusal('couldNotCompleteTheSwitchToServerCalendarConnect')
    await this.rememberEvents(after)
    return view(after)
  }

  /** Whether the device had access to the user's events. The move asks for it again, or the events would seem lost. */
  private async hadEvents(): Promise<boolean> {
    return (await this.deps.kv.get(KV_EVENTS_ACCESS)) !== null
  }

  private async rememberEvents(status: ServerCalendarStatus): Promise<void> {
    if (status.eventsAccess && !(await this.hadEvents())) await this.deps.kv.set(KV_EVENTS_ACCESS, 'granted')
  }

  /** Answers the proof that the server may take over the device's calendars. Until then, a move can be cancelled. */
  private async stopLocalWork(signal?: AbortSignal): Promise<MigrationAccess> {
    await this.deps.route.drain(signal)
    return this.legacyAccess(signal)
  }

  /**
   * Has the user give the server its own grant, and answers the status that contains it. If the calendar
   * hasn't moved yet, local work has stopped by then.
   */
  private async consent(before: ServerCalendarStatus, eventsAccess: boolean, signal?: AbortSignal) {
    const { remote, route, mappings, openUrl } = this.deps
    const migration = before.enabled
      ? undefined
      : { ...(await this.legacyAccess(signal)), events: await mappings() }
    signal?.throwIfAborted()
    const { url } = await remote.connect(currentZone(), migration, eventsAccess)

    const hasGrant = (status: ServerCalendarStatus) =>
      status.state === 'prepared' ||
      (isConnected(status) &&
        (!eventsAccess || (status.eventsAccess && status.grantVersion !== before.grantVersion)))
    return withCalendarConsent(remote, url, signal, async () => {
      await openUrl(url)
      const granted = await waitForConsent(
        signal,
        () => route.refresh(signal),
        status => {
          if (hasGrant(status)) return status
          if (status.lastError) throw new Error(status.lastError)
          return undefined
        },
      )
      if (!granted) throw refusal('googleCalendarConnectionTimedOutConnectAgain')
      // Inside the consent: if the user cancels now, the server deletes its grant and the device continues.
      return { status: granted, access: granted.enabled ? null : await this.stopLocalWork(signal) }
    })
  }

  private async activate({
    legacyAccessToken,
    ...calendars
  }: MigrationAccess): Promise<ServerCalendarStatus> {
    const { remote, route, mappings } = this.deps
    const status = await remote.prepareActivation(await mappings(), calendars, legacyAccessToken)
    if (status?.enabled !== true && !(status?.enabled === false && status.state === 'prepared')) {
      throw refusal('couldNotConfirmThatTheServerCalendarIsReady')
    }
    // Before the activation, whose answer may be lost. The server is ready, so it is too late to cancel.
    await route.fence()
    return status.enabled ? status : remote.activate()
  }

  /** Proof that this device holds the grant for the calendars to be moved. Asks for a consent if it has none. */
  private async legacyAccess(signal?: AbortSignal): Promise<MigrationAccess> {
    const { legacy } = this.deps
    signal?.throwIfAborted()
    if (legacy.status().state === 'no-credentials')
      throw refusal('theFirstServerCalendarConnectionNeedsAGoogleClient')
    const held = await legacy.migrationAccess().catch(error => {
      if (legacy.status().state !== 'not-connected') throw error
    })
    if (held) return held

    await legacy.connect(false, signal)
    const granted = await legacy.migrationAccess()
    if (!granted) throw refusal('verifyTheGoogleCalendarConnectionBeforeSwitching')
    return granted
  }

  private async probeServer(): Promise<ProbeStep[]> {
    const { route, remote } = this.deps
    const connection = { step: '서버 Calendar 연결', ok: isConnected(await route.refresh()) }
    if (!connection.ok) return [connection]
    const outcome = await remote.listRules().then(
      () => ({ ok: true }),
      () => ({ ok: false, detail: refusalText('serverPlans') }),
    )
    return [connection, { step: '서버 계획 조회', ...outcome }]
  }
}

const isConnected = (status: ServerCalendarStatus) => status.enabled === true && status.state === 'connected'

/** The zone is the device's own: the server's may be that of another device. */
function view(status: ServerCalendarStatus): CalendarStatus {
  const state = isConnected(status) ? 'connected' : 'not-connected'
  return {
    mode: 'server',
    state: status.state === 'no-credentials' ? status.state : state,
    timeZone: currentZone(),
    ...(status.eventsAccess === true && { eventsAccess: true }),
  }
}
