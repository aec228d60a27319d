// The script of every database thread: the client's own worker, which loads its native extension from a real file.
import { workerData } from 'node:worker_threads'
import { startPowerSyncWorker } from '@powersync/node/worker.js'

startPowerSyncWorker({ extensionPath: () => workerData.extensionPath })
