import { calls, runs } from '#main/ipc/channel.ts'
import type { SyncEngine } from '#main/sync/engine.ts'
import type { CalendarConnection } from './connection.ts'
import type { CalendarLedger, TaskProjection } from './ledger/ledger.ts'

export interface CalendarChannelDeps {
  calendar: CalendarConnection
  sync: CalendarLedger
  projection: TaskProjection
  deviceSync: SyncEngine
}

/** `sync` is about both: events still to be written to the calendar, and the sync between devices. */
export const calendarChannels = ({ calendar, sync, projection, deviceSync }: CalendarChannelDeps) => ({
  calendar: {
    status: calls(calendar, 'status'),
    connect: calls(calendar, 'connect', { foreground: true }),
    connectEvents: calls(calendar, 'connectEvents', { foreground: true }),
    cancelConnect: calls(calendar, 'cancelConnect', { whileLeaving: true }),
    probe: calls(calendar, 'probe'),
    dedupe: calls(calendar, 'dedupe'),
  },
  sync: {
    unsyncedCount: runs(async () => {
      const [sessions, tasks] = await Promise.all([sync.unsyncedCount(), projection.pendingCount()])
      return sessions + tasks
    }),
    retryAll: runs(async () => {
      const states = await sync.syncAllUnsynced()
      await projection.sweep()
      return states
    }),
    status: calls(deviceSync, 'status'),
    kick: calls(deviceSync, 'reconnect'),
  },
})
