// node --import ./local/desktop/hook.ts dist/main/main.js: runs the built main process unchanged, with this
// folder in place of the module "electron". Unit tests start their workers with it too.
import { enableCompileCache, registerHooks } from 'node:module'
import { posed } from './pose.ts'

enableCompileCache()

const standIn = (file: string) => ({
  url: new URL(file, import.meta.url).href,
  format: 'module-typescript',
  shortCircuit: true,
})
const standIns: Record<string, ReturnType<typeof standIn>> = {
  electron: standIn('./electron.ts'),
  'electron-updater': standIn('./updater.ts'),
}
/** The app's own code, in the checkout or in a packed app. */
const isBundle = (url = '') => /(?<!node_modules.*)\/dist\/main\/[^/]+$/.test(url)
const programs = standIn('./programs.ts')

registerHooks({
  resolve(name, context, next) {
    if (standIns[name]) return standIns[name]
    if (name === 'node:child_process' && isBundle(context.parentURL)) return programs
    const found = next(name, context)
    // Vitest asks for packages by the path of their file.
    const inPackage = /\/node_modules\/(electron|electron-updater)\//.exec(found.url)?.[1]
    return (inPackage && standIns[inPackage]) || found
  },
  load(url, context, next) {
    const loaded = next(url, context)
    if (!isBundle(url) || !loaded.source) return loaded
    return { ...loaded, source: posed(String(loaded.source)) }
  },
})
Object.assign(process, { type: 'browser', resourcesPath: process.env.DESKTOP_PACKAGED || process.cwd() })

if (process.send && (process.env.DESKTOP_TEST || process.env.DESKTOP_INSPECT)) await import('./remote.ts')
