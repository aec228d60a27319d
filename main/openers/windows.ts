import { statSync } from 'node:fs'
import { win32 } from 'node:path'
import { shell } from 'electron'
import { NOT_BOUND_HERE, type Resource } from '#shared/records/workspace.ts'
import type { SystemOpener } from './opener.ts'
import { type Programs, programs } from './programs.ts'
import { splitArgs } from './split-args.ts'

/** Files that would run code when opened; only an app resource may do that. */
const EXECUTABLE = /\.(exe|com|bat|cmd|ps1|vbs|vbe|js|jse|wsf|wsh|msi|msp|scr|pif|lnk|url|cpl|hta|reg|msc)$/i

export interface WindowsOpenerDeps {
  start: Programs['start']
  isFile(path: string): boolean
}

export function windowsOpener(
  { start, isFile }: WindowsOpenerDeps = { start: programs.start, isFile: isRegularFile },
): SystemOpener {
  const checkApp = (path: string) => {
    checkPath(path)
    if (!/\.exe$/i.test(path)) throw new Error('앱은 .exe 실행 파일을 선택하세요')
    if (!isFile(path)) throw new Error('실행 파일을 찾을 수 없습니다')
  }
  return {
    check({ kind, target, originOs, localTarget }) {
      if (kind !== 'url' && originOs !== 'windows' && !localTarget) throw new Error(NOT_BOUND_HERE)
      if (kind === 'app') checkApp(target)
      else if (kind === 'file') checkFile(target)
      else if (kind === 'url') checkUrl(target)
      else throw new Error('지원하지 않는 자원입니다')
    },
    async launch({ kind, target, args }: Resource) {
      if (kind === 'app') return start(target, splitArgs(args))
      if (kind === 'url') return shell.openExternal(target)
      const failure = await shell.openPath(target)
      if (failure) throw new Error(failure)
    },
    async selectedApp(path) {
      checkApp(path)
      return { kind: 'app', target: path, label: win32.basename(path).replace(/\.exe$/i, '') }
    },
  }
}

function checkFile(path: string): void {
  checkPath(path)
  if (EXECUTABLE.test(path)) throw new Error('실행 파일은 앱 선택에서 추가하세요')
}

function checkUrl(target: string): void {
  const isWeb = /^https?:\/\//i.test(target) && /^https?:$/.test(new URL(target).protocol)
  if (!isWeb) throw new Error('URL은 http:// 또는 https:// 로 시작해야 합니다')
}

/** Admits absolute local and network paths: no device paths, streams or names that Windows reads as another file. */
function checkPath(path: string): void {
  const local = /^[a-z]:[\\/]/i.test(path)
  const network = /^\\\\(?![.?]\\)[^\\/]+[\\/][^\\/]+[\\/]/.test(path)
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it keeps out.
  const foul = /[\u0000-\u001f<>"|?*]/.test(path) || /[. ]$/.test(path) || path.includes(':', 2)
  if (!(local || network) || foul) throw new Error('이 기기의 절대 경로를 선택하세요')
}

function isRegularFile(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isFile() ?? false
}
