// npm run dist [mac|win]: the installers and the files of the release feed, in release/.
import { join } from 'node:path'
import { loadDotEnv } from '#main/account/configuration.ts'
import { errorMessage } from '#shared/error-message.ts'
import { pack } from './pack.ts'
import { readReleaseSettings } from './release-settings.ts'

const root = join(import.meta.dirname, '..')
const system = process.argv[2] ?? (process.platform === 'darwin' ? 'mac' : 'win')

try {
  if (system !== 'mac' && system !== 'win') throw new Error('Usage: npm run dist [mac|win]')
  loadDotEnv([join(root, '.env')])
  const files = await pack(system, readReleaseSettings(process.env), join(root, 'release'))
  console.log(files.join('\n'))
} catch (error) {
  console.error(errorMessage(error))
  process.exitCode = 1
}
