import { execFile } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { folderForTest } from '#tests/support/test-folder.ts'

const asOnWindows = `
  Object.defineProperty(process, 'platform', { value: 'win32' })
  Object.defineProperty(process, 'arch', { value: 'x64' })
  import(${JSON.stringify(pathToFileURL('setup.mjs').href)})`

test('a PC without the Visual C++ runtime is told what to install, before anything fails', async () => {
  // A temporary folder in which every package counts as installed: the set-up works in its current folder.
  const cwd = folderForTest()
  mkdirSync(join(cwd, 'node_modules'))
  for (const file of ['package-lock.json', 'node_modules/.installed']) writeFileSync(join(cwd, file), '{}')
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
