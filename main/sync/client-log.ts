import { LogLevels, type PowerSyncLogger } from '@powersync/node'
import { databaseFault } from '#main/database/damage.ts'

/** Logs each of the sync client's errors once: while the service is unreachable, it retries every few seconds. */
export function clientLog(damaged: () => void): PowerSyncLogger {
  const said = new Set<string>()
  return {
    log({ level, message, error }) {
      if (level < LogLevels.error) return
      if (databaseFault(error) === 'damaged') damaged()
      const line = String((error instanceof Error && error.message) || message).replace(/\s+/g, ' ')
      if (said.has(line)) return
      said.add(line)
      console.error('[orvanel] sync client:', line)
    },
  }
}
