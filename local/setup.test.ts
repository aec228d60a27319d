import { execFile } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { folderForTest } from '#tests/support/test-folder.ts'

const SETUP = pathToFileURL('setup.mjs').href
const asOnWindows = `
  Object.defineProperty(process, 'platform', { value: 'win32' })
  Object.defineProperty(process, 'arch', { value: 'x64' })
  import(${JSON.stringify(SETUP)})`

test('a PC without the Visual C++ runtime is told what to install, before anything fails', async () => {
  const SystemRoot = folderForTest()
  const start = () =>
    promisify(execFile)(process.execPath, ['-e', asOnWindows], { env: { ...process.env, SystemRoot } })
  await expect(start()).rejects.toMatchObject({
    code: 1,
    stderr: expect.stringMatching(/^Orvanel needs .*Visual C\+\+.*: winget install \S+\n$/),
  })
  mkdirSync(join(SystemRoot, 'System32'))
  writeFileSync(join(SystemRoot, 'System32/vcruntime140.dll'), '')
  expect(await start()).toEqual({ stdout: '', stderr: '' })
})
