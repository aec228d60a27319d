import { type ProfileGate, runProfileWork } from '#main/ipc/profile-gate.ts'
import type { Services } from '#main/profile/services.ts'
import { logFailure } from '#shared/log.ts'

const RETRY_INTERVAL_MS = 5 * 60 * 1000

/** Catches up at the start with what earlier runs left undone. Nobody waits for it, and the heartbeat tries again. */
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

/** Every five minutes: carries names along, writes the calendar, empties the trash. Skipped while the profile is left. */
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
