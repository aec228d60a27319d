import { basename } from 'node:path'
import { refusal } from '#shared/language/refusal.ts'
import type { Resource } from '#shared/records/workspace.ts'
import type { Shade } from './desktop.ts'
import type { SystemOpener } from './opener.ts'
import { type Programs, programs } from './programs.ts'
import { splitArgs } from './split-args.ts'

const HIDE_TIMEOUT_MS = 3_000

export function macOpener({ run }: Pick<Programs, 'run'> = programs): SystemOpener {
  return {
    check(resource) {
      if (resource.kind !== 'url' && resource.originOs !== 'macos' && !resource.localTarget) {
        throw refusal('resourceNotBoundHere')
      }
      // `open` would take it for an option.
      if (resource.target.startsWith('-')) throw refusal('absolutePath')
    },
    async launch(resource) {
      await run('open', openArguments(resource))
    },
    async selectedApp(path) {
      const id = await run('defaults', ['read', `${path}/Contents/Info`, 'CFBundleIdentifier'])
      return { kind: 'app', target: id.trim(), label: basename(path).replace(/\.app$/, '') }
    },
  }
}

function openArguments({ kind, target, args }: Resource): string[] {
  if (kind !== 'app') return [target]
  const given = splitArgs(args)
  return given.length > 0 ? ['-n', '-b', target, '--args', ...given] : ['-b', target]
}

/** Clears the screen for the work that begins: opening an app afterwards shows it again. */
export const macShade = ({ run }: Pick<Programs, 'run'> = programs): Shade => ({
  async hideOthers() {
    const script = `tell application "System Events"
  set visible of (every application process whose visible is true and frontmost is false and unix id is not ${process.pid}) to false
end tell`
    await run('osascript', ['-e', script], HIDE_TIMEOUT_MS)
  },
})
