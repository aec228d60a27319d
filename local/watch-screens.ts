import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { watch } from 'node:fs'
import { join } from 'node:path'

/** Editors write a file in several steps. */
const SETTLE_MS = 100

/**
 * Rebuilds the windows' bundle whenever one of their sources is saved; `onBuilt` is called after a successful build.
 */
export function watchScreens(root: string, onBuilt: () => void): void {
  let timer: NodeJS.Timeout | undefined
  let building = false

  function changed() {
    clearTimeout(timer)
    timer = setTimeout(rebuild, SETTLE_MS)
  }

  async function rebuild() {
    if (building) return changed()
    building = true
    const bundler = spawn(process.execPath, ['build/bundle.ts', '--screens'], { cwd: root, stdio: 'inherit' })
    const [code] = await once(bundler, 'exit')
    building = false
    if (code === 0) onBuilt()
  }

  for (const folder of ['renderer', 'shared'])
    watch(join(root, folder), { recursive: true, persistent: false }, changed)
  console.log('Watching renderer/ and shared/. A change to the main process needs a restart.')
}
