import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { folderForTest } from '#tests/support/test-folder.ts'
import { chooseAuthConfig, loadDotEnv, validateAuthConfig } from './configuration.ts'
import { normalizeAuthOrigin } from './identity.ts'
import { profilePaths } from './profile-paths.ts'

test.each([
  ['HTTPS://Example.COM/', 'https://example.com'],
  ['https://example.com:443', 'https://example.com'],
  ['https://example.com:8443', 'https://example.com:8443'],
  ['http://127.0.0.1:54321', 'http://127.0.0.1:54321'],
])('%s is the origin %s', (text, origin) => {
  expect(normalizeAuthOrigin(text)).toBe(origin)
})

test.each([
  ' https://example.com',
  'https://example.com//',
  'https://example.com/auth',
  'https://example.com?x',
  'https://example.com#x',
  'https://user@example.com',
  'https://exa\tmple.com',
  'http://example.com',
  'http://localhost:54321',
  'http://127.0.0.1',
  'ftp://example.com',
])('%j is no origin', text => {
  expect(() => normalizeAuthOrigin(text)).toThrow('Invalid Auth origin')
})

const publicKey = `sb_publishable_${'a'.repeat(31)}`
const localKey = (role: string) =>
  `head.${Buffer.from(JSON.stringify({ role })).toString('base64url')}.signature`
const raw = { url: 'https://example.com', publishableKey: publicKey, powersyncUrl: '', apiUrl: '' }

test('a configuration needs a back end and its public key', () => {
  expect(validateAuthConfig(raw)).toEqual({
    url: 'https://example.com',
    publishableKey: publicKey,
    powersyncUrl: null,
  })
  expect(validateAuthConfig({ ...raw, apiUrl: 'https://API.example.com/' })).toMatchObject({
    apiUrl: 'https://api.example.com',
  })
  expect(validateAuthConfig({ ...raw, publishableKey: '' })).toBeNull()
  const local = { ...raw, url: 'http://127.0.0.1:54321', publishableKey: localKey('anon') }
  expect(validateAuthConfig(local)).not.toBeNull()
})

test.each([
  ['a secret key', `sb_secret_${'a'.repeat(31)}`, raw.url],
  ['a local key for a server elsewhere', localKey('anon'), raw.url],
  ['a local key with every right', localKey('service_role'), 'http://127.0.0.1:54321'],
])('%s is refused and never logged', (_, publishableKey, url) => {
  expect(() => validateAuthConfig({ ...raw, publishableKey, url })).toThrow('publishable key')

  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const env = { ORVANEL_SUPABASE_URL: url, ORVANEL_SUPABASE_PUBLISHABLE_KEY: publishableKey }
  expect(chooseAuthConfig(true, env)).toBeNull()
  expect(log.mock.calls).toEqual([['[orvanel] 회원 로그인 설정을 확인하세요']])
  log.mockRestore()
})

test('the first value set is used: the environment’s, then the first file’s', () => {
  const folder = folderForTest()
  const files = [join(folder, 'missing'), join(folder, 'app'), join(folder, 'user')]
  writeFileSync(files[1]!, '# NO=1\r\n QUOTED = " a b "\r\nHALF=\'x\nEMPTY=\nSET=file\nnot a line\n')
  writeFileSync(files[2]!, 'EMPTY=later\nLAST=a=b#c')
  const env: NodeJS.ProcessEnv = { SET: '' }
  loadDotEnv(files, env)
  expect(env).toEqual({ SET: '', QUOTED: ' a b ', HALF: 'x', EMPTY: '', LAST: 'a=b#c' })
})

test('each user of each back end has a separate profile', () => {
  const userId = 'ABCDEF00-0000-4000-8000-000000000000'
  const paths = ['https://a.example.com', 'https://b.example.com'].map(authOrigin =>
    profilePaths('/data', { kind: 'account', authOrigin, userId }),
  )
  expect(paths[0]!.directory).toMatch(/profiles.[0-9a-f]{64}.abcdef00-0000-4000-8000-000000000000$/)
  expect(paths[0]!.directory).not.toBe(paths[1]!.directory)
  expect(paths[0]!.partition).not.toBe(paths[1]!.partition)
  expect(() =>
    profilePaths('/data', { kind: 'account', authOrigin: 'https://a.example.com', userId: '../x' }),
  ).toThrow('Invalid account user ID')
})
