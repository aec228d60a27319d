import { basename } from 'node:path'
import { refusal } from '#shared/language/refusal.ts'
import type { Resource } from '#shared/records/workspace.ts'
import type { BrowserWindows, PickedResource, Shade } from './desktop.ts'
import { type Programs, programs } from './programs.ts'
import { splitArgs } from './split-args.ts'
import { SystemOpener } from './system-opener.ts'

const HIDE_TIMEOUT_MS = 3_000

export class MacResourceOpener extends SystemOpener {
  private readonly programs: Pick<Programs, 'run'>

  constructor(browser: BrowserWindows | null, given: Pick<Programs, 'run'> = programs) {
    super(browser)
    this.programs = given
  }

  protected check(resource: Resource): void {
    if (resource.kind !== 'url' && resource.originOs !== 'macos' && !resource.localTarget) {
      throw refusal('resourceNotBoundHere')
    }
    // `open` would take it for a command-line option.
    if (resource.target.startsWith('-')) throw refusal('absolutePath')
  }

  protected async launch(resource: Resource): Promise<void> {
    await this.programs.run('open', openArguments(resource))
  }

  async selectedApp(path: string): Promise<PickedResource> {
    const id = await this.programs.run('defaults', ['read', `${path}/Contents/Info`, 'CFBundleIdentifier'])
    return { kind: 'app', target: id.trim(), label: basename(path).replace(/\.app$/, '') }
  }
}

function openArguments({ kind, target, args }: Resource): string[] {
  if (kind !== 'app') return [target]
  const given = splitArgs(args)
  return given.length > 0 ? ['-n', '-b', target, '--args', ...given] : ['-b', target]
}

/** Hides the other apps when work begins; opening one afterwards shows it again. */
export class MacShade implements Shade {
  async hideOthers(): Promise<void> {
    const script = `tell application "System Events"
  set visible of (every application process whose visible is true and frontmost is false and unix id is not ${process.pid}) to false
end tell`
    await programs.run('osascript', ['-e', script], HIDE_TIMEOUT_MS)
  }
}
