import { execFile, spawn } from 'node:child_process'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { folderForTest } from '#tests/support/test-folder.ts'

const script = resolve('setup.mjs')
const asOnWindows = `
  Object.defineProperty(process, 'platform', { value: 'win32' })
  Object.defineProperty(process, 'arch', { value: 'x64' })
  import(${JSON.stringify(pathToFileURL(script).href)})`

test('a PC without the Visual C++ runtime is told what to install, before anything fails', async () => {
  // A temporary folder in which every package counts as installed: the set-up works in its current folder.
  const cwd = folderForTest()
  mkdirSync(join(cwd, 'node_modules'))
  for (const file of ['package-lock.json', 'node_modules/.installed']) {
    writeFileSync(join(cwd, file), '{"packages":{}}')
  }
  const env = { ...process.env, SystemRoot: join(cwd, 'Windows') }
  const start = () => promisify(execFile)(process.execPath, ['-e', asOnWindows], { cwd, env })

  await expect(start()).rejects.toMatchObject({
    code: 1,
    stderr: expect.stringMatching(/^Orvanel needs .*Visual C\+\+.*: winget install \S+\n$/),
  })
  mkdirSync(join(env.SystemRoot, 'System32'), { recursive: true })
  writeFileSync(join(env.SystemRoot, 'System32/vcruntime140.dll'), '')
  expect(await start()).toEqual({ stdout: '', stderr: '' })
})

/** A folder with one package to install, in which `npm` is the given script. */
function folderWithNpm(npm: string) {
  const cwd = folderForTest()
  const packages = {
    'node_modules/native': { os: [process.platform] },
    'node_modules/other': { os: ['another'] },
  }
  writeFileSync(join(cwd, 'package-lock.json'), JSON.stringify({ packages }))
  writeFileSync(join(cwd, 'npm.cjs'), npm)
  const env = { ...process.env, npm_execpath: join(cwd, 'npm.cjs'), npm_node_execpath: process.execPath }
  return { cwd, env }
}

test.skipIf(process.platform === 'win32')(
  'a Node on which npm leaves out native packages is refused at once',
  async () => {
    const { cwd, env } = folderWithNpm('')
    async function start(version: string): Promise<string> {
      const npm_config_user_agent = `npm/10.9.0 node/v${version} linux x64 workspaces/false`
      const options = { cwd, env: { ...env, npm_config_user_agent } }
      const { stdout, stderr } = await promisify(execFile)(process.execPath, [script], options).catch(
        failure => failure,
      )
      return stdout || stderr
    }
    for (const version of ['12.22.12', '20.18.3', '21.7.3', '22.11.0']) {
      expect(await start(version)).toMatch(
        new RegExp(`^Orvanel needs Node .*; this is Node ${version}\\.\n$`),
      )
    }
    for (const version of ['20.19.0', '22.12.0', '23.0.0']) {
      expect(await start(version)).toBe('Installing packages …\n')
    }
    // If an update changes this, the versions in setup.mjs and the README change too.
    const { packages } = JSON.parse(readFileSync('package-lock.json', 'utf8'))
    expect(packages['node_modules/rolldown'].engines.node).toBe('^20.19.0 || >=22.12.0')
  },
)

test('an installation that lacks a native package never counts as complete', async () => {
  const { cwd, env } = folderWithNpm(`
    const { existsSync, mkdirSync } = require('node:fs')
    mkdirSync(existsSync('online') ? 'node_modules/native' : 'node_modules', { recursive: true })`)
  const start = async () => (await promisify(execFile)(process.execPath, [script], { cwd, env })).stdout
  const installing = 'Installing packages …\n'

  const stderr = expect.stringMatching(/npm could not install .*native\./)
  await expect(start()).rejects.toMatchObject({ code: 1, stderr })
  writeFileSync(join(cwd, 'online'), '')
  expect(await start()).toBe(installing)
  expect(await start()).toBe('')
  // As an earlier version may have left it.
  rmSync(join(cwd, 'node_modules/native'), { recursive: true })
  expect(await start()).toBe(installing)
})

test.skipIf(process.platform === 'win32')('Ctrl+C during an installation leaves no npm running', async () => {
  // As the real one does, it goes on after Ctrl+C.
  const { cwd, env } = folderWithNpm(`
    process.on('SIGINT', () => {})
    console.log('npm runs')
    setTimeout(() => console.log('still'), 2000)`)
  const setup = spawn(process.execPath, [script], { cwd, env, detached: true })
  let output = ''
  // The output ends when both have ended.
  for await (const text of setup.stdout) {
    output += text
    if (output.endsWith('npm runs\n')) process.kill(-setup.pid!, 'SIGINT')
  }
  expect(output).toMatch(/npm runs\n$/)
})
