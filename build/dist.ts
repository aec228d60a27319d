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
  const settings = readReleaseSettings(process.env, system)
  const files = await pack(system, settings, join(root, 'release'))
  console.log(files.join('\n'))
  if (!settings.signed) {
    console.warn(
      `Built without a certificate: this ${system === 'mac' ? 'Mac' : 'Windows'} app never updates itself.`,
    )
  }
  if (system === 'win' && !process.env.VCToolsRedistDir) {
    console.warn(
      'Built without the Visual C++ runtime: PCs that lack it can open no account. See docs/hosting.md.',
    )
  }
} catch (error) {
  console.error(errorMessage(error))
  process.exitCode = 1
}
