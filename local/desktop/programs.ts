// Stand-ins for the programs of macOS and Windows that the app starts. Each call is recorded for tests, and a
// program that would come to the front is then in front.
import { EventEmitter } from 'node:events'
import { basename } from 'node:path'
import { createInterface } from 'node:readline'
import { PassThrough } from 'node:stream'
import { desktop } from './outside.ts'
import { shell } from './system.ts'

type Done = (error: Error | null, stdout: string, stderr: string) => void

/** Commands that the app waits for. */
export function execFile(command: string, args: string[], _options: object, done: Done): void {
  desktop.programs.push([command, ...args])
  const failure = command === 'open' ? desktop.openFailure : ''
  const output = failure ? '' : run(command, args)
  setImmediate(done, failure ? new Error(failure) : null, output, failure)
}

/** Programs that keep running: applications, and the activity probe. */
export function spawn(command: string, args: string[] = []) {
  const child = Object.assign(new EventEmitter(), {
    stdin: new PassThrough(),
    stdout: new PassThrough(),
    stderr: new PassThrough(),
    unref() {},
    kill: () => setImmediate(() => child.emit('exit', null, 'SIGTERM')),
  })
  if (/[\\/]native[\\/](macos|windows\.ps1)$/.test(args.at(-1) ?? command)) {
    desktop.probes += 1
    createInterface({ input: child.stdin }).on('line', question => {
      child.stdout.write(`${JSON.stringify(observe(JSON.parse(question)))}\n`)
    })
  } else {
    desktop.programs.push([command, ...args])
    bringToFront(basename(command.replaceAll('\\', '/')).toLowerCase())
  }
  setImmediate(() => child.emit('spawn'))
  return child
}

function run(command: string, args: string[]): string {
  if (command === 'defaults') {
    const [, name = 'app'] = /([^/]+)\.app\b/.exec(args[1] ?? '') ?? []
    return `com.example.${name.toLowerCase().replaceAll(' ', '-')}\n`
  }
  if (command !== 'open') return ''
  const bundle = args[args.indexOf('-b') + 1]
  const target = args.at(-1) ?? ''
  if (args.includes('-b') && bundle) {
    bringToFront(bundle)
  } else if (/^[a-z][a-z0-9+.-]*:\/\//i.test(target)) {
    bringToFront('com.google.Chrome')
    shell.openExternal(target)
  } else {
    bringToFront('com.apple.TextEdit', basename(target), new URL(target, 'file://').href)
    shell.openPath(target)
  }
  return ''
}

const BROWSER = /^(com\.google\.chrome|com\.microsoft\.edgemac|com\.brave\.browser|chrome\.exe|msedge\.exe)/i

function bringToFront(appId: string, title: string | null = null, url: string | null = null) {
  const appName = appId.endsWith('.exe') ? appId.slice(0, -4) : (appId.split('.').at(-1) ?? appId)
  desktop.front = { appId, appName, title: title ?? appName, url, browser: BROWSER.test(appId) }
}

function observe({ identityOnly }: { identityOnly: boolean }) {
  if (desktop.locked) return { reason: 'locked' }
  const { title, url, ...app } = desktop.front
  const identity = { ...app, pid: 1000 + app.appId.length }
  return identityOnly || app.browser ? identity : { ...identity, windowId: '1', title, url }
}
