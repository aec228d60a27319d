import { type ProfileGate, runProfileWork } from '#main/ipc/profile-gate.ts'
import type { Services } from '#main/profile/services.ts'
import { logFailure } from '#shared/log.ts'

const RETRY_INTERVAL_MS = 5 * 60 * 1000

/** Does the work that earlier launches left unfinished. Nothing waits for it, and the heartbeat repeats it. */
export function sweepOnce(services: Services): void {
  const { sessionNames, sync, trash, images, projection } = services
  const sweeps = [
    () => sessionNames.sweep(),
    () => sync.syncAllUnsynced(),
    () => sync.sweepEdits(),
    () => trash.purgeExpired(),
    () => images.cleanCache(),
    () => images.flushPurges(),
    () => projection.sweep(),
  ]
  for (const sweep of sweeps) sweep().catch(logFailure('first sweep'))
}

/**
 * Every five minutes: copies new names to session records, writes the calendar, purges the trash. Skipped
 * while the profile is being left.
 */
export function startHeartbeat(
  services: Services,
  gate: ProfileGate,
  accountIsOpen: () => boolean,
): NodeJS.Timeout {
  const { sessionNames, sync, trash, images, projection } = services
  const beat = async () => {
    if (!accountIsOpen()) return
    await sessionNames.sweep()
    await Promise.all([
      sync.syncAllUnsynced().then(() => sync.sweepEdits()),
      projection.sweep(),
      trash.purgeExpired(),
      images.flushPurges(),
    ])
  }
  return setInterval(() => runProfileWork(gate, beat)?.catch(logFailure('periodic sweep')), RETRY_INTERVAL_MS)
}
