import { afterEach, expect, test, vi } from 'vitest'
import { bootstrapProfile } from './bootstrap-profile.ts'
import type { AccountRecord } from './record.ts'

afterEach(() => vi.restoreAllMocks())

const userId = 'abcdef00-0000-4000-8000-000000000000'
const principal = { authOrigin: 'https://example.com', userId, email: null }
const record = (more: object = {}): AccountRecord => ({ version: 1, principal, sdk: {}, ...more })
const deletion = { receipt: 'r'.repeat(43), apiOrigin: 'https://example.com' }
const unreadable = () => JSON.parse('damaged')

test.each<[string, () => AccountRecord | null, unknown, string | null, string | null]>([
  ['nobody', () => null, 'account-login', null, null],
  ['nobody any more', () => record({ principal: null }), 'account-login', null, null],
  ['an account in deletion', () => record({ deletion }), 'account-login', null, null],
  ['a closed account', () => record({ closed: true }), 'account-login', null, null],
  ['something unreadable', unreadable, 'account-recovery', 'storage-error', null],
  [
    'an account without a session',
    () => record(),
    expect.stringMatching(`^persist:.*${userId}$`),
    null,
    'open',
  ],
])('a device that remembers %s', async (_, read, partition, error, services) => {
  const boot = await bootstrapProfile('/data', { read }, async () => 'open')
  expect(boot).toMatchObject({ partition, error, services })
})

test('a profile that cannot be opened keeps its folder and is reported', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const broken = new Error('no such table')
  const boot = await bootstrapProfile('/data', { read: record }, () => Promise.reject(broken))
  expect(boot).toMatchObject({ services: null, error: 'profile-error', paths: { account: true } })
  expect(log).toHaveBeenCalledWith(expect.any(String), broken)
})
