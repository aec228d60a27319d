import { calendarServer } from './calendar-server/calendar-server.ts'
import { startCloud } from './cloud/cloud.ts'
import { startGoogle } from './google/google.ts'
import { seedGoogle } from './google/seed.ts'

export interface WorldOptions {
  folder: string
  /** The first of four consecutive ports: three for the cloud, one for Google. */
  port?: number
  /** A client of the real Google, which is then used instead of the stand-in. */
  ownClient?: { clientId: string; clientSecret: string }
}

export type World = Awaited<ReturnType<typeof startWorld>>

/**
 * Everything that `npm start` runs in addition to the app: the local cloud, and the stand-in for Google with
 * examples.
 */
export async function startWorld({ folder, port = 0, ownClient }: WorldOptions) {
  const google = ownClient
    ? undefined
    : await startGoogle({ folder, port: port && port + 3, logsRequests: false })
  try {
    if (google?.isEmpty) seedGoogle(google, new Date(), Intl.DateTimeFormat().resolvedOptions().timeZone)
    const cloud = await startCloud({
      folder,
      port,
      calendar: calendarServer(google ?? { client: ownClient! }),
    })
    return {
      cloud,
      environment: { ...cloud.environment, ...google?.environment },
      async stop() {
        await cloud.stop()
        await google?.stop()
      },
    }
  } catch (error) {
    await google?.stop()
    throw error
  }
}
