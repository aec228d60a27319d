// Bundles the app: its windows, the main process, its database threads, and the bridge to the windows. Writes
// to dist/, or to the folder given as argument. Does nothing if no source has changed since the last build.
// With --screens it bundles only the windows, while the app keeps running.
import { readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import react from '@vitejs/plugin-react'
import { build } from 'vite'
import { licenses } from './licenses.ts'

// Always the production build, even for tests: React's development checks are slow.
process.env.NODE_ENV = 'production'

/** Without this, the bundler reports how long each plugin took when the machine is busy. */
const checks = { pluginTimings: false }
const common = { configFile: false as const, logLevel: 'warn' as const }

const { values, positionals } = parseArgs({
  options: { screens: { type: 'boolean' } },
  allowPositionals: true,
})
const dist = resolve(positionals[0] ?? 'dist')

/** The sign-in configuration of a release, as JSON; without one the app reads it from its environment. */
const signInConfig = process.env.ORVANEL_AUTH_CONFIG ?? 'undefined'

/**
 * Packages are bundled too: Node loads one file much faster than hundreds. Only these aren't, since they have native
 * code or are optional. The sync client is bundled, but also shipped as a dependency for its native library.
 */
const external = ['electron', 'electron-updater', 'better-sqlite3', 'bufferutil', 'utf-8-validate']

/** Documentation comments are left out, since the bundle's text stays in memory. Licence notices are kept. */
const comments = { legal: true, annotation: false, jsdoc: false }

/** One bundle for Node. */
const node = (entry: string, outDir: string, format: 'es' | 'cjs', fileName: string) =>
  build({
    ...common,
    define: { ORVANEL_AUTH_CONFIG: signInConfig },
    ssr: { noExternal: true, external },
    build: {
      ssr: entry,
      outDir: join(dist, outDir),
      emptyOutDir: true,
      minify: false,
      rollupOptions: {
        checks,
        external,
        // In one folder: their code finds the app's other folders relative to its own.
        output: { format, entryFileNames: fileName, chunkFileNames: '[name].js', comments },
      },
    },
  })

const stamp = join(dist, 'built')
const started = new Date()
const sources = ['build', 'main', 'renderer', 'shared', 'window-api', 'package-lock.json']
if (newest(sources) < changed(stamp) && readFileSync(stamp, 'utf8') === signInConfig) process.exit()
rmSync(stamp, { force: true })
console.log(values.screens ? 'Building the screens …' : 'Building …')

const screens = build({
  ...common,
  root: 'renderer',
  base: './',
  plugins: [react()],
  // The content security policy allows data URLs for pictures, but not for fonts.
  build: {
    outDir: join(dist, 'renderer'),
    emptyOutDir: true,
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 5000,
    rollupOptions: { checks },
  },
})
if (values.screens) {
  await screens
  process.exit()
}

const bundles = await Promise.all([
  screens,
  node('main/main.ts', 'main', 'es', 'main.js'),
  node('main/sync/sync-worker.ts', 'sync', 'es', 'sync-worker.js'),
  node('window-api/preload.ts', 'preload', 'cjs', 'preload.cjs'),
])

const modules = bundles
  .flat()
  .flatMap(bundle => ('output' in bundle ? bundle.output : []))
  .flatMap(file => (file.type === 'chunk' ? file.moduleIds : []))
writeFileSync(join(dist, 'licenses.txt'), licenses(modules))

// Stamped with the start of the build: a file saved during it may not be in the bundle.
writeFileSync(stamp, signInConfig)
utimesSync(stamp, started, started)

function newest(paths: string[]): number {
  const inside = paths.flatMap(path =>
    statSync(path).isDirectory()
      ? readdirSync(path, { recursive: true, encoding: 'utf8' }).map(name => `${path}/${name}`)
      : [],
  )
  return Math.max(...[...paths, ...inside].map(changed))
}

function changed(path: string): number {
  return statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0
}
