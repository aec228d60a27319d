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

/**
 * Opens the sync client's database; each connection has its own thread until it is closed. `damaged` is
 * called when the client itself can't read the file.
 */
export async function openSyncDatabase(
  options: SyncDatabaseOptions,
  damaged = () => {},
): Promise<PowerSyncDatabase> {
  const { file, workerFile, extensionPath, readWorkerCount = 1 } = options
  // All at once: each takes a while to start, and the client asks for them one after another.
  const workers = Array.from(
    { length: 1 + readWorkerCount },
    () => new Worker(workerFile, { workerData: { extensionPath } }),
  )
  // The client would wait for ever for a worker that has ended. An 'error' event without a listener would end
  // the app.
  const workerEnded = new Promise<never>((_, fail) => {
    for (const worker of workers) {
      worker.on('error', fail).once('exit', code => fail(new Error(`The database worker ended with ${code}`)))
    }
  })
  const waiting = [...workers]
  const db = new PowerSyncDatabase({
    schema: orvanelSchema(),
    logger: clientLog(damaged),
    database: {
      dbFilename: basename(file),
      dbLocation: dirname(file),
      readWorkerCount,
      openWorker: () => waiting.shift()!,
      initializeConnection: async (connection, isWriter) => {
        await connection.execute('PRAGMA foreign_keys = ON')
        if (!isWriter) return
        // A first sync writes the whole account: with checkpoints only every 40 MB, it takes a third less time.
        await connection.execute('PRAGMA wal_autocheckpoint = 10000')
        // The client stores all rows before it applies them: a cache of 32 MB saves reading most of them from
        // disk again.
        await connection.execute('PRAGMA cache_size = -32000')
        // A write that fires a trigger needs a statement journal, which would otherwise be a temporary file.
        await connection.execute('PRAGMA temp_store = MEMORY')
      },
    },
  })
  try {
    await Promise.race([db.init(), workerEnded])
    return db
  } catch (error) {
    // A client that failed to open can't be closed, and its threads would keep the process alive.
    await Promise.all(workers.map(worker => worker.terminate()))
    throw error
  }
}
