import { basename, dirname } from 'node:path'
import { Worker } from 'node:worker_threads'
import { PowerSyncDatabase } from '@powersync/node'
import { clientLog } from './client-log.ts'
import { orvanelSchema } from './raw-tables.ts'

export interface SyncDatabaseOptions {
  file: string
  /** The bundled `sync-worker.ts`. */
  workerFile: string | URL
  /** The sync client's native extension for this system, as a real file outside the app's archive. */
  extensionPath: string
  readWorkerCount?: number
}

/** Opens the sync client's database; its connections live on threads of their own until it is closed. */
export async function openSyncDatabase(options: SyncDatabaseOptions): Promise<PowerSyncDatabase> {
  const { file, workerFile, extensionPath, readWorkerCount = 1 } = options
  const workers: Worker[] = []
  const db = new PowerSyncDatabase({
    schema: orvanelSchema(),
    logger: clientLog(),
    database: {
      dbFilename: basename(file),
      dbLocation: dirname(file),
      readWorkerCount,
      openWorker: (_script, workerOptions) => {
        const worker = new Worker(workerFile, { ...workerOptions, workerData: { extensionPath } })
        workers.push(worker)
        return worker
      },
      initializeConnection: async connection => {
        await connection.execute('PRAGMA foreign_keys = ON')
        // A first sync writes the whole account: taken over into the file every 40 MB, it arrives a third sooner.
        await connection.execute('PRAGMA wal_autocheckpoint = 10000')
      },
    },
  })
  try {
    await db.init()
    return db
  } catch (error) {
    // A client that failed to open can't be closed, and its threads would keep the process alive.
    await Promise.all(workers.map(worker => worker.terminate()))
    throw error
  }
}
