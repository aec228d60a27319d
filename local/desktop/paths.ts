// The folders that `app.getPath` answers.
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'

const home = homedir()
/** Unit tests never use the user's own data; tests/clean.ts deletes their folders. */
const forTests = join(tmpdir(), `orvanel-unit-${process.ppid}`, String(process.pid))
const appData = process.env.VITEST ? forTests : (process.env.XDG_CONFIG_HOME ?? join(home, '.config'))

export const paths: Record<string, string> & { userData: string } = {
  home,
  appData,
  userData: join(appData, 'orvanel'),
  temp: tmpdir(),
  exe: process.execPath,
  desktop: join(home, 'Desktop'),
  downloads: join(home, 'Downloads'),
  pictures: join(home, 'Pictures'),
  logs: join(appData, 'orvanel/logs'),
}
