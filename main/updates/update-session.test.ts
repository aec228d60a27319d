import { existsSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { folderForFile } from '#tests/support/test-folder.ts'
import { rememberUpdateSession, takeUpdateSession } from './update-session.ts'

const folder = folderForFile()
const file = join(folder, 'update-session.json')
const marker = { profile: 'persist:account-a', sessionId: 's', version: '2.0.0' }

test.each([
  ['the same profile in the new version', marker.profile, '2.0.0', 's'],
  ['another profile', 'persist:account-b', '2.0.0', undefined],
  ['another version', marker.profile, '1.0.0', undefined],
  ['no profile', '', '2.0.0', undefined],
])('%s takes up the session, once', (_, profile, version, sessionId) => {
  writeFileSync(file, 'left over', { mode: 0o644 })
  rememberUpdateSession(file, marker)
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(takeUpdateSession(file, profile, version)).toBe(sessionId)
  expect(existsSync(file)).toBe(false)
  expect(takeUpdateSession(file, profile, version)).toBeUndefined()
})

test('a damaged marker is deleted', () => {
  writeFileSync(file, '{"profile":')
  expect(takeUpdateSession(file, marker.profile, '2.0.0')).toBeUndefined()
  expect(existsSync(file)).toBe(false)
})
