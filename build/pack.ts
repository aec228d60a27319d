import { execFileSync } from 'node:child_process'
import { globSync } from 'node:fs'
import { basename, join } from 'node:path'
import { build, type CliOptions, type Configuration } from 'electron-builder'
import type { ReleaseSettings } from './release-settings.ts'

export type System = 'mac' | 'win'

const root = join(import.meta.dirname, '..')

/**
 * Bundles the app with a release's settings and packs it into `output`; dist/ remains the development build.
 * `options` are passed to electron-builder, with their `config` merged over ours.
 */
export async function pack(
  system: System,
  settings: ReleaseSettings,
  output: string,
  options: CliOptions = {},
): Promise<string[]> {
  const bundles = join(output, 'bundles')
  const config = { ...configuration(system, settings, bundles, output), ...(options.config as Configuration) }
  execFileSync(process.execPath, ['build/bundle.ts', bundles], {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, ORVANEL_AUTH_CONFIG: JSON.stringify(settings.signIn) },
  })
  return build({ projectDir: root, [system]: [], publish: 'never', ...options, config })
}

function configuration(system: System, { feed, signed }: ReleaseSettings, bundles: string, output: string) {
  return {
    appId: 'com.tavrin.orvanel',
    directories: { output, buildResources: 'build' },
    files: [
      'package.json',
      'build/icon.png', // the tray's
      system === 'mac' ? 'native/macos' : 'native/windows.ps1',
      '!node_modules/better-sqlite3/{deps,src}',
      '!node_modules/**/*.map',
      ...OTHER_SYSTEMS_BINARIES[system].map(pattern => `!node_modules/${pattern}`),
      { from: bundles, to: 'dist', filter: ['*/**'] },
    ],
    // The system can't load a library or start a program from inside the archive.
    asar: { smartUnpack: false },
    asarUnpack: ['native/*', '**/*.{node,dylib,dll}'],
    extraResources: [{ from: join(bundles, 'licenses.txt'), to: 'licenses.txt' }],
    npmRebuild: false, // the driver ships its binaries
    electronLanguages: ['ko', 'en'],
    // Without a certificate, the updater would install any file from the feed on Windows, and macOS would
    // refuse every update after it was offered.
    publish: signed ? { provider: 'generic', url: feed } : null,
    // Otherwise any program could run its own code as Orvanel, with Orvanel's keychain entry and permissions.
    electronFuses: {
      runAsNode: false,
      enableNodeOptionsEnvironmentVariable: false,
      enableNodeCliInspectArguments: false,
      enableEmbeddedAsarIntegrityValidation: true,
      onlyLoadAppFromAsar: true,
    },
    mac: {
      // The updater needs the zip.
      target: ['dmg', 'zip'].map(target => ({ target, arch: ['arm64', 'x64'] })),
      icon: 'build/icon.icns',
      // Only signed apps may show notifications. Without a certificate, the hardened runtime would refuse Electron's
      // own libraries, as they are signed by someone else.
      ...(!signed && { identity: '-', hardenedRuntime: false }),
      category: 'public.app-category.productivity',
      // Hiding other apps uses System Events, which macOS allows only with the entitlement and this description.
      entitlements: 'build/entitlements.mac.plist',
      entitlementsInherit: 'build/entitlements.mac.plist',
      extendInfo: {
        NSAppleEventsUsageDescription:
          '세션을 시작할 때 다른 앱을 가립니다. Orvanel hides other apps when you start a session.',
      },
    },
    win: {
      target: [{ target: 'nsis', arch: ['x64', 'arm64'] }],
      icon: 'build/icon.ico',
      extraFiles: visualCppRuntime(),
    },
  } satisfies Configuration
}

/**
 * The sync client's library needs this runtime, which a new Windows may lack. Visual Studio's terminals set
 * the variable.
 */
function visualCppRuntime() {
  const { VCToolsRedistDir: folder } = process.env
  if (!folder) return []
  const [library] = globSync(join(folder, 'x64/Microsoft.VC*.CRT'))
  if (!library) throw new Error(`VCToolsRedistDir names a folder without the Visual C++ runtime: ${folder}`)
  // biome-ignore lint/suspicious/noTemplateCurlyInString: filled in by electron-builder
  return [{ from: join(folder, '${arch}', basename(library)), to: '.', filter: ['vcruntime140.dll'] }]
}

const OTHER_SYSTEMS_BINARIES: Record<System, string[]> = {
  mac: ['better-sqlite3/prebuilds/{linux,win32}*', '@powersync/node/lib/*.{so,dll}'],
  win: ['better-sqlite3/prebuilds/{linux,darwin}*', '@powersync/node/lib/*.{so,dylib}'],
}
