import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { expect, test } from 'vitest'

/** A fake Electron that can only quit. */
const ELECTRON = `
  const { Module } = require('node:module')
  const load = Module._load
  const app = { quit: () => process.exit(7) }
  Module._load = (name, ...rest) => name === 'electron' ? { app } : load(name, ...rest)
  require(${JSON.stringify(join(import.meta.dirname, 'relaunch.cjs'))})
  setInterval(() => {}, 1000)
  if (process.argv.includes('relaunch')) app.relaunch()
  else process.send('ready')
`
const start = (...args: string[]) => fork('-e', [ELECTRON, '--', ...args], { execArgv: [] })

test.each<[string, (app: ChildProcess) => void]>([
  ['is asked to', app => app.send('quit')],
  ['has lost the local cloud', app => app.disconnect()],
])('the app quits by its own way when it %s', async (_, act) => {
  const app = start()
  await once(app, 'message')
  act(app)
  expect(await once(app, 'exit')).toEqual([7, null])
})

test('a relaunch is done by the process that runs the local cloud', async () => {
  const app = start('relaunch')
  expect((await once(app, 'message'))[0]).toBe('relaunch')
  app.kill()
})
