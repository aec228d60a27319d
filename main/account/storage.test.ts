import { readdirSync, readFileSync, renameSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { folderForTest } from '#tests/support/test-folder.ts'
import { AccountMismatchError, SecureAccountStorage } from './storage.ts'
import { testSealing } from './testing.ts'

const userId = 'abcdef00-0000-4000-8000-000000000000'
const principal = { authOrigin: 'https://example.com', userId, email: 'kim@example.com' }
const session = (more: object = {}, user: object = {}) =>
  JSON.stringify({ access_token: 'access', refresh_token: 'refresh', user: { id: userId, ...user }, ...more })

let file: string
let storage: SecureAccountStorage
beforeEach(() => {
  file = join(folderForTest(), 'account-session.bin')
  storage = new SecureAccountStorage(file, testSealing)
})

const onDisk = () => new SecureAccountStorage(file, testSealing).read()
const write = (record: unknown) => writeFileSync(file, testSealing.encryptString(JSON.stringify(record)))

test('an account is stored encrypted, readable only by its owner, with a name and without Google’s tokens', () => {
  const provider = { provider_token: 'google', provider_refresh_token: 'google' }
  const user = { id: userId.toUpperCase(), user_metadata: { full_name: ' ', name: ' 김하늘 ' } }
  storage.remember(principal, { 'orvanel-auth': session(provider, user) })

  expect(readFileSync(file, 'latin1')).not.toContain('refresh')
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(readdirSync(join(file, '..'))).toEqual(['account-session.bin'])
  const record = onDisk()
  expect(record?.principal).toEqual({ ...principal, name: '김하늘' })
  expect(JSON.parse(record!.sdk['orvanel-auth']!)).toEqual({
    access_token: 'access',
    refresh_token: 'refresh',
    user: { ...user, id: userId },
  })
})

test('another user is refused until the first has signed out', () => {
  storage.remember(principal, { 'orvanel-auth': session() })
  const other = 'abcdef00-0000-4000-8000-000000000001'
  const remember = (with_: SecureAccountStorage) =>
    with_.remember({ ...principal, userId: other }, { 'orvanel-auth': session({}, { id: other }) })
  expect(() => remember(storage)).toThrow(AccountMismatchError)
  expect(onDisk()?.principal?.userId).toBe(userId)

  storage.forget()
  expect(onDisk()).toEqual({ version: 1, principal: null, sdk: {} })
  // The client can still read its session to sign out on the server, but nothing it writes reaches the disk.
  expect(storage.getItem('orvanel-auth')).toBe(session())
  storage.setItem('orvanel-auth', session({ access_token: 'late' }))
  expect(onDisk()?.principal).toBeNull()
  expect(() => remember(storage)).toThrow('로그아웃한 저장소입니다')
  remember(new SecureAccountStorage(file, testSealing))
  expect(onDisk()?.principal?.userId).toBe(other)
})

test('signing in again replaces what was stored, a prepared deletion included', () => {
  storage.remember(principal, { 'orvanel-auth': session() })
  const receipt = 'r'.repeat(43)
  storage.setDeletion({ receipt, apiOrigin: 'https://api.example.com/' })
  expect(onDisk()?.deletion).toEqual({ receipt, apiOrigin: 'https://api.example.com' })
  expect(() => storage.setDeletion({ receipt: 'r'.repeat(42), apiOrigin: 'https://a.example.com' })).toThrow()
  storage.markClosed()
  expect(onDisk()).toMatchObject({ sdk: {}, closed: true, deletion: { receipt } })
  storage.remember(principal, { 'orvanel-auth': session() })
  expect(onDisk()).toEqual({ version: 1, principal, sdk: { 'orvanel-auth': session() } })
})

test.each([
  ['a damaged file', () => writeFileSync(file, 'damaged')],
  ['a record of another kind', () => write({ version: 2, principal: null, sdk: {} })],
  [
    'a session of someone else',
    () => write({ version: 1, principal, sdk: { 'orvanel-auth': session({}, { id: principal.email }) } }),
  ],
  [
    'tokens of Google',
    () => write({ version: 1, principal, sdk: { 'orvanel-auth': session({ provider_token: 'g' }) } }),
  ],
  ['a closed mark that says no', () => write({ version: 1, principal, sdk: {}, closed: false })],
])('%s is not read', (_, damage) => {
  damage()
  expect(() => storage.read()).toThrow('로그인 정보 확인 필요')
})

// Windows lets only administrators link to a file.
test.skipIf(process.platform === 'win32')('a link is not read', () => {
  write({ version: 1, principal, sdk: {} })
  renameSync(file, `${file}.real`)
  symlinkSync(`${file}.real`, file)
  expect(() => storage.read()).toThrow('로그인 정보 확인 필요')
})

test('an unreadable file is moved aside unchanged', () => {
  writeFileSync(file, 'damaged')
  const preserved = storage.preserveUnreadable()
  expect(readFileSync(preserved, 'utf8')).toBe('damaged')
  expect(onDisk()).toBeNull()
})

test('the client can store nothing but its session here', () => {
  storage.remember(principal, { 'orvanel-auth': session() })
  expect(storage.getItem('orvanel-auth-code-verifier')).toBeNull()
  expect(() => storage.setItem('orvanel-auth-code-verifier', 'x')).toThrow('Invalid account storage key')
  expect(() => storage.getItem('other')).toThrow('Invalid account storage key')
  storage.removeItem('orvanel-auth')
  expect(onDisk()).toEqual({ version: 1, principal, sdk: {} })
})
