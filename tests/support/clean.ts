import { rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** Removes the data folders that the stand-in for Electron created for this run's unit tests. */
export default () => () =>
  rmSync(join(tmpdir(), `orvanel-unit-${process.pid}`), { recursive: true, force: true })
