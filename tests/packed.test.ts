// Electron's binary isn't needed: electron-builder packs the app, with the release's own configuration, into
// an empty shell, and local/desktop starts the packed app.
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { extractAll, listPackage } from '@electron/asar'
import { getPowerSyncExtensionFilename } from '@powersync/node/worker.js'
import { expect, test, vi } from 'vitest'
import { startCloud } from '#local/cloud/cloud.ts'
import { App } from '#local/desktop/launch.ts'
import { pack, type System } from '../build/pack.ts'
import { type ReleaseSettings, readReleaseSettings } from '../build/release-settings.ts'
import { signIn } from './support/sign-in.ts'
import { folderForTest } from './support/test-folder.ts'

const ENV = {
  ORVANEL_SUPABASE_URL: 'https://auth.example.com/',
  ORVANEL_SUPABASE_PUBLISHABLE_KEY: `sb_publishable_${'k'.repeat(31)}`,
  ORVANEL_POWERSYNC_URL: 'https://sync.example.com',
  ORVANEL_API_URL: 'https://api.example.com',
  ORVANEL_RELEASE_FEED: 'https://example.com/releases',
}

test.each([
  ['ORVANEL_RELEASE_FEED', ''],
  ['ORVANEL_RELEASE_FEED', 'http://example.com/releases'],
  ['ORVANEL_SUPABASE_URL', 'http://127.0.0.1:47310'],
  ['ORVANEL_API_URL', 'https://api.example.com/v1'],
  ['ORVANEL_SUPABASE_PUBLISHABLE_KEY', `sb_secret_${'k'.repeat(31)}`],
])('no release is built with %s "%s"', (name, value) => {
  expect(() => readReleaseSettings({ ...ENV, [name]: value }, 'mac')).toThrow(name)
})

test('the app packed for macOS starts outside the checkout, signs in with its built-in settings and syncs', async () => {
  const folder = folderForTest()
  const cloud = await startCloud({ folder: join(folder, 'cloud') })
  try {
    const resources = await packed(
      'mac',
      { signIn: cloud.config, feed: ENV.ORVANEL_RELEASE_FEED, signed: true },
      folder,
    )
    expectPacked(resources, [
      'native/macos',
      'node_modules/better-sqlite3/prebuilds/darwin-arm64.node',
      'node_modules/@powersync/node/lib/libpowersync_aarch64.macos.dylib',
    ])
    expect(readFileSync(join(resources, '../Info.plist'), 'utf8')).toContain('NSAppleEventsUsageDescription')
    expect(readFileSync(join(resources, 'app-update.yml'), 'utf8')).toContain(ENV.ORVANEL_RELEASE_FEED)

    await using app = await App.launch(join(unpackForThisMachine(resources), 'dist/main/main.js'), {
      env: { DESKTOP_PACKAGED: resources, NO_PROXY: '127.0.0.1', no_proxy: '127.0.0.1' },
    })
    // The screen needs the task states, which the sync extension has to download first.
    const page = await signIn(app, cloud, 'mina@example.com')
    await page.getByRole('button', { name: '설정' }).waitFor()
    expect((await page.evaluate(() => orvanel.updates.status())).status).not.toBe('disabled')
  } finally {
    await cloud.stop()
  }
})

test('the app packed for Windows has its own binaries, and no updates without a certificate', async () => {
  const folder = folderForTest()
  const runtime = join(folder, 'redist/x64/Microsoft.VC143.CRT')
  vi.stubEnv('VCToolsRedistDir', join(folder, 'redist'))
  await expect(packed('win', readReleaseSettings(ENV, 'win'), folder)).rejects.toThrow('VCToolsRedistDir')
  mkdirSync(runtime, { recursive: true })
  for (const name of ['vcruntime140.dll', 'concrt140.dll']) writeFileSync(join(runtime, name), '')

  const resources = await packed('win', readReleaseSettings(ENV, 'win'), folder)
  expectPacked(resources, [
    'native/windows.ps1',
    'node_modules/better-sqlite3/prebuilds/win32-x64.node',
    'node_modules/@powersync/node/lib/powersync_x64.dll',
  ])
  const beside = readdirSync(join(resources, '..')).filter(name => name.endsWith('.dll'))
  expect(beside).toEqual(['vcruntime140.dll'])
  expect(existsSync(join(resources, 'app-update.yml'))).toBe(false)
  // Disabled: running as Node, NODE_OPTIONS and --inspect. Enabled: the app is loaded only from the archive,
  // whose integrity is checked.
  const program = readFileSync(join(resources, '../Orvanel.exe'), 'latin1')
  expect(program.slice(-8)).toBe('01001111')
  expect(readReleaseSettings({ ...ENV, WIN_CSC_LINK: 'certificate.pfx' }, 'win').signed).toBe(true)
})

function expectPacked(resources: string, unpacked: string[]): void {
  const files = listPackage(join(resources, 'app.asar'), { isPack: false }).map(file =>
    file.replaceAll('\\', '/').slice(1),
  )
  expect(files.filter(file => !file.includes('/')).sort()).toEqual(
    'build dist native node_modules package.json'.split(' '),
  )
  expect(files).toContain('build/icon.png')
  expect(files.filter(file => /linux.*\.(node|so)$/.test(file))).toEqual([])
  expect(unpacked.filter(file => !existsSync(join(resources, 'app.asar.unpacked', file)))).toEqual([])
  const licenses = readFileSync(join(resources, 'licenses.txt'), 'utf8')
  const shipped = files.flatMap(
    file => /node_modules\/((?:@[^/]+\/)?[^/]+)\/package\.json$/.exec(file)?.[1] ?? [],
  )
  expect(shipped).toContain('electron-updater')
  const bundled = ['pretendard', '@fontsource/gowun-batang', 'react', 'prosemirror-view', 'ws']
  const hasText = (name: string) => new RegExp(`^${name} .*\\n\\n[^-]`, 'm').test(licenses)
  expect([...shipped, ...bundled].filter(name => !hasText(name))).toEqual([])
}

/** Packs the app, and answers its resources folder. */
async function packed(system: System, settings: ReleaseSettings, folder: string): Promise<string> {
  const electronDist = join(folder, 'shell')
  for (const file of SHELLS[system]) {
    mkdirSync(dirname(join(electronDist, file)), { recursive: true })
    writeFileSync(join(electronDist, file), `<plist version="1.0"><dict></dict></plist>${FUSES}`)
  }
  const output = join(folder, 'release')
  const done = new Error('Packed; what follows, signing and installers, needs the real binary.')
  let resources = ''
  await pack(system, settings, output, {
    [system]: [system === 'mac' ? 'zip:arm64' : 'nsis:x64'],
    config: {
      electronDist,
      disableAsarIntegrity: true,
      async afterPack(context) {
        const { packager, appOutDir } = context
        resources = packager.getResourcesDir(appOutDir)
        if (system === 'win') await packager['doAddElectronFuses'](context)
        throw done
      },
    },
  }).catch(error => {
    if (error !== done) throw error
  })
  return resources
}

/** Fuses in the format of Electron's binary: a marker, a version, their number, and the state of each. */
const FUSES = `dL7pKGdnNz796PbbjQWNKmHXBZaB9tsX\x01\x08${'1'.repeat(8)}`

const SHELLS = {
  mac: [
    'Info.plist',
    'MacOS/Electron',
    'Resources/empty',
    'Frameworks/Electron Framework.framework/Versions/A/Resources/empty',
    'Frameworks/Electron Helper.app/Contents/Info.plist',
    'Frameworks/Electron Helper.app/Contents/MacOS/Electron Helper',
  ].map(file => `Electron.app/Contents/${file}`),
  win: ['electron.exe', 'resources/empty', 'locales/ko.pak'],
}

/** Node can't read the archive, so it is unpacked to a folder of the same name, with this machine's binaries. */
function unpackForThisMachine(resources: string): string {
  const archive = join(resources, 'app.asar')
  extractAll(archive, `${archive}.folder`)
  rmSync(archive)
  renameSync(`${archive}.folder`, archive)
  const driver = 'node_modules/better-sqlite3/prebuilds'
  cpSync(driver, join(archive, driver), { recursive: true }) // Electron itself redirects to a driver's unpacked file
  const extension = `node_modules/@powersync/node/lib/${getPowerSyncExtensionFilename()}`
  rmSync(join(archive, extension), { force: true })
  cpSync(extension, join(`${archive}.unpacked`, extension))
  return archive
}
