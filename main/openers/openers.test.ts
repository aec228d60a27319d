import { beforeEach, expect, test } from 'vitest'
import { desktop } from '#local/desktop/outside.ts'
import type { Resource } from '#shared/records/workspace.ts'
import { MacResourceOpener } from './mac.ts'
import { splitArgs } from './split-args.ts'
import type { SystemOpener } from './system-opener.ts'
import { WindowsResourceOpener } from './windows.ts'

const started: unknown[] = []
const programs = {
  run: async (command: string, args: string[]) => {
    started.push([command, ...args])
    return 'com.example.writer\n'
  },
  start: async (path: string, args: string[]) => void started.push([path, ...args]),
}
const mac = new MacResourceOpener(null, programs)
const windows = new WindowsResourceOpener(null, {
  start: programs.start,
  isFile: path => path.includes('Programs'),
  isFolder: path => path.includes('folder'),
})

beforeEach(() => {
  started.length = 0
  desktop.opened.length = 0
})

const resource = (kind: string, target: string, more: Partial<Resource> = {}) =>
  ({ id: 'r', kind, target, originOs: 'macos', ...more }) as Resource

test.each([
  ['', []],
  ['  ', []],
  ['""', ['']],
  [`--name "big blue" 'it"s'`, ['--name', 'big blue', 'it"s']],
  [`a"b c"d 'e''f g'`, ['ab cd', 'ef g']],
  [`C:\\미나's\\a.txt --by=Tom's --to='big blue'`, [`C:\\미나's\\a.txt`, `--by=Tom's`, '--to=big blue']],
  ['"never closed', ['never closed']],
])('%j are the arguments %j', (text, args) => expect(splitArgs(text)).toEqual(args))

test.each<[Resource, string[]]>([
  [resource('app', 'com.example.writer'), ['open', '-b', 'com.example.writer']],
  [
    resource('app', 'com.example.writer', { args: '--new "a b"' }),
    ['open', '-n', '-b', 'com.example.writer', '--args', '--new', 'a b'],
  ],
  [resource('file', '/Users/mina/plan.md'), ['open', '/Users/mina/plan.md']],
  [resource('url', 'things://today', { originOs: 'windows' }), ['open', 'things://today']],
])('on macOS %o opens', async (given, command) => {
  expect(await mac.open(given)).toEqual({ resourceId: 'r', ok: true })
  expect(started).toEqual([command])
})

const exe = 'C:\\Programs\\writer.exe'
const here = { originOs: 'windows' } as const

test('on Windows an app is started directly; pages and files open in their default app', async () => {
  await windows.open(resource('app', exe, { ...here, args: '--new' }))
  await windows.open(resource('url', 'https://example.com/'))
  const files = ['D:\\plans\\june.docx', '\\\\server01\\공유', 'D:\\folder\\example.com']
  for (const path of files) await windows.open(resource('file', path, here))
  expect(started).toEqual([[exe, '--new']])
  expect(desktop.opened).toEqual(['https://example.com/', ...files])
})

test.each<[SystemOpener, Resource, string]>([
  [mac, resource('app', 'writer.exe', here), '이 기기에서 연결 필요'],
  [mac, resource('file', '-aTerminal'), '이 기기의 절대 경로를 선택하세요'],
  [windows, resource('file', '/Users/mina/plan.md'), '이 기기에서 연결 필요'],
  [windows, resource('app', 'C:\\Programs\\writer.bat', here), '앱은 .exe 실행 파일을 선택하세요'],
  [windows, resource('app', 'C:\\gone\\writer.exe', here), '실행 파일을 찾을 수 없습니다'],
  [windows, resource('file', 'C:\\plans\\RUN.VBS', here), '실행 파일은 앱 선택에서 추가하세요'],
  ...[
    'plan.md',
    '\\\\.\\C:\\plan.md',
    '\\\\?\\C:\\plan.md',
    '\\\\./COM1',
    '\\\\server01',
    'C:\\plan.md ',
    'C:\\plan.md:hidden',
    'C:\\a|b',
  ].map(
    path =>
      [windows, resource('file', path, here), '이 기기의 절대 경로를 선택하세요'] as [
        SystemOpener,
        Resource,
        string,
      ],
  ),
  [windows, resource('url', 'ftp://example.com'), 'URL은 http:// 또는 https:// 로 시작해야 합니다'],
  [windows, resource('picture', 'C:\\a.png', here), '지원하지 않는 자원입니다'],
])('refuses with a reason and starts nothing (%#)', async (system, given, error) => {
  expect(await system.open(given)).toEqual({ resourceId: 'r', ok: false, error })
  expect([...started, ...desktop.opened]).toEqual([])
})

test('a browser whose profile is open comes forward instead of starting again', async () => {
  const raised = new MacResourceOpener({ unfold: async () => true }, programs)
  expect(await raised.open(resource('app', 'com.google.Chrome'))).toEqual({ resourceId: 'r', ok: true })
  expect(started).toEqual([])
})

test('a picked application becomes a resource', async () => {
  expect(await mac.selectedApp('/Applications/Big Writer.app')).toEqual({
    kind: 'app',
    target: 'com.example.writer',
    label: 'Big Writer',
  })
  expect(await windows.selectedApp('C:\\Programs\\Writer.EXE')).toMatchObject({ label: 'Writer' })
})
