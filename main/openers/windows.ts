import { statSync } from 'node:fs'
import { win32 } from 'node:path'
import { shell } from 'electron'
import { refusal } from '#shared/language/refusal.ts'
import type { Resource } from '#shared/records/workspace.ts'
import type { BrowserWindows, PickedResource } from './desktop.ts'
import { type Programs, programs } from './programs.ts'
import { splitArgs } from './split-args.ts'
import { SystemOpener } from './system-opener.ts'

/** Files that would run code when opened; only an app resource may do that. */
const EXECUTABLE = /\.(exe|com|bat|cmd|ps1|vbs|vbe|js|jse|wsf|wsh|msi|msp|scr|pif|lnk|url|cpl|hta|reg|msc)$/i

export interface WindowsOpenerDeps {
  start: Programs['start']
  isFile(path: string): boolean
  isFolder(path: string): boolean
}

export class WindowsResourceOpener extends SystemOpener {
  private readonly deps: WindowsOpenerDeps

  constructor(
    browser: BrowserWindows | null,
    deps: WindowsOpenerDeps = { start: programs.start, isFile: isRegularFile, isFolder },
  ) {
    super(browser)
    this.deps = deps
  }

  protected check({ kind, target, originOs, localTarget }: Resource): void {
    if (kind !== 'url' && originOs !== 'windows' && !localTarget) throw refusal('resourceNotBoundHere')
    if (kind === 'app') this.checkApp(target)
    else if (kind === 'file') this.checkFile(target)
    else if (kind === 'url') checkUrl(target)
    else throw refusal('resourceUnsupported')
  }

  protected async launch({ kind, target, args }: Resource): Promise<void> {
    if (kind === 'app') return this.deps.start(target, splitArgs(args))
    if (kind === 'url') return shell.openExternal(target)
    const failure = await shell.openPath(target)
    if (failure) throw new Error(failure)
  }

  async selectedApp(path: string): Promise<PickedResource> {
    this.checkApp(path)
    return { kind: 'app', target: path, label: win32.basename(path).replace(/\.exe$/i, '') }
  }

  private checkApp(path: string): void {
    checkPath(path)
    if (!/\.exe$/i.test(path)) throw refusal('appNotExe')
    if (!this.deps.isFile(path)) throw refusal('appMissing')
  }

  private checkFile(path: string): void {
    checkPath(path)
    // A folder may be named `example.com`. What can't be read counts as a file.
    if (EXECUTABLE.test(path) && !this.deps.isFolder(path)) throw refusal('appAsFile')
  }
}

function checkUrl(target: string): void {
  const isWeb = /^https?:\/\//i.test(target) && /^https?:$/.test(new URL(target).protocol)
  if (!isWeb) throw refusal('webAddress')
}

/** Accepts absolute local and network paths: no device paths, streams or names that Windows reads as another file. */
function checkPath(path: string): void {
  const local = /^[a-z]:[\\/]/i.test(path)
  const network = /^\\\\(?![.?][\\/])[^\\/]+[\\/][^\\/]/.test(path)
  // biome-ignore lint/suspicious/noControlCharactersInRegex: it refuses them.
  const foul = /[\u0000-\u001f<>"|?*]/.test(path) || /[. ]$/.test(path) || path.includes(':', 2)
  if (!(local || network) || foul) throw refusal('absolutePath')
}

function isRegularFile(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isFile() ?? false
}

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}
