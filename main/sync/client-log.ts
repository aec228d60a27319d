import { LogLevels, type PowerSyncLogger } from '@powersync/node'

/** The sync client's troubles, each said once: while the service is out of reach it tries again every few seconds. */
export function clientLog(): PowerSyncLogger {
  const said = new Set<string>()
  return {
    log({ level, message, error }) {
      if (level < LogLevels.error) return
      const line = String((error instanceof Error && error.message) || message).replace(/\s+/g, ' ')
      if (said.has(line)) return
      said.add(line)
      console.error('[orvanel] sync client:', line)
    },
  }
}
