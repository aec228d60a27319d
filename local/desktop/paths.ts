// The folders an app is told about by `app.getPath`.
import { mkdtempSync, rmSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'

const home = homedir()
const appData = process.env.VITEST ? forTests() : (process.env.XDG_CONFIG_HOME ?? join(home, '.config'))

export const paths: Record<string, string> & { userData: string } = {
  home,
  appData,
  userData: join(appData, 'orvanel'),
  sessionData: join(appData, 'orvanel'),
  temp: tmpdir(),
  exe: process.execPath,
  desktop: join(home, 'Desktop'),
  documents: join(home, 'Documents'),
  downloads: join(home, 'Downloads'),
  music: join(home, 'Music'),
  pictures: join(home, 'Pictures'),
  videos: join(home, 'Videos'),
  logs: join(appData, 'orvanel/logs'),
}

/** Unit tests never see the person's own data. */
function forTests(): string {
  const folder = mkdtempSync(join(tmpdir(), 'orvanel-unit-'))
  process.on('exit', () => rmSync(folder, { recursive: true, force: true }))
  return folder
}
