// The script of every database thread: the client's own worker, with its native extension taken from a real file.
import { workerData } from 'node:worker_threads'
import { startPowerSyncWorker } from '@powersync/node/worker.js'

startPowerSyncWorker({ extensionPath: () => workerData.extensionPath })
