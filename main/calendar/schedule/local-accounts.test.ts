import { expect, test, vi } from 'vitest'
import type { ConsentChoices } from '#local/google/google.ts'
import type { GoogleToken } from '../google/auth.ts'
import { LocalCalendarAccounts } from './local-accounts.ts'
import { connected, ME } from './testing.ts'

const [WORK, CLUB] = ['work@example.com', 'club@example.com']

async function withAccounts() {
  const { google, kv } = await connected()
  const grants = new Map<string, GoogleToken>()
  let inBrowser = async (_address: string): Promise<unknown> => undefined
  const accounts = new LocalCalendarAccounts({
    kv,
    transaction: work => work(),
    tokenStore: id => ({
      load: () => grants.get(id) ?? null,
      save: token => grants.set(id, token),
      clear: () => grants.delete(id),
    }),
    primary: async () => ({ id: 'primary', email: ME, primary: true, connected: true, eventsAccess: true }),
    google: { fetch: google.fetch, openUrl: async address => void inBrowser(address) },
    client: () => google.client,
  })
  function connect(choices: ConsentChoices, id?: string, meanwhile?: () => Promise<unknown>) {
    inBrowser = async address => {
      await meanwhile?.()
      return google.consent(address, choices)
    }
    return accounts.connect(id)
  }
  const stored = async () => [await accounts.records(), new Map(grants)]
  return { google, kv, grants, accounts, connect, stored }
}

test('an account is connected, loses its grant, is reconnected under its id, and is removed', async () => {
  const { google, accounts, connect, grants } = await withAccounts()
  const work = await connect({ email: WORK })
  const club = await connect({ email: CLUB })
  expect(await (await accounts.client(work.id)).calendars()).toMatchObject([{ id: WORK }])

  google.revoke(WORK)
  await expect((await accounts.client(work.id)).calendars()).rejects.toThrow('Google 연결이 만료되었습니다')
  await expect(accounts.client(work.id)).rejects.toThrow('이 Google 계정을 다시 연결하세요')
  expect((await accounts.accounts()).map(account => account.connected)).toEqual([true, false, true])

  // The user chooses no account here: the app tells the consent page which one to use.
  const again = await connect({}, work.id)
  expect(again).toMatchObject({ id: work.id, email: WORK, connected: true, eventsAccess: true })
  expect(again.grantVersion).not.toBe(work.grantVersion)
  expect((await accounts.accounts()).slice(1)).toEqual([club, again])

  await accounts.remove(work.id)
  expect([...grants.keys()]).toEqual([club.id])
  await expect(accounts.client(work.id)).rejects.toThrow('연결된 Google 계정이 아닙니다')
  await expect(accounts.remove('primary')).rejects.toThrow('추가 Google 계정만')
})

test('a connection that fails leaves the records and grants as they were', async () => {
  const { kv, accounts, connect, stored } = await withAccounts()
  const { id } = await connect({ email: WORK })
  const before = await stored()

  await expect(connect({ email: ME })).rejects.toThrow('이미 기록·계획 계정으로')
  await expect(connect({ email: WORK })).rejects.toThrow('이미 연결된 Google 계정입니다')
  await expect(connect({ email: CLUB }, id)).rejects.toThrow('선택한 Google 계정으로')
  await expect(connect({ email: 'new@example.com', untick: ['calendar.events'] })).rejects.toThrow(
    '권한을 모두 허용하세요',
  )
  vi.spyOn(kv, 'set').mockRejectedValue(new Error('disk full'))
  await expect(connect({ email: CLUB })).rejects.toThrow('disk full')
  await expect(connect({ email: WORK }, id)).rejects.toThrow('disk full')

  expect(await stored()).toEqual(before)
  expect(await (await accounts.client(id)).calendars()).toHaveLength(1)
})

test('an account removed during its consent stays removed, and no second consent can begin meanwhile', async () => {
  const { accounts, connect, stored } = await withAccounts()
  const { id } = await connect({ email: WORK })
  const first = connect({ email: WORK }, id, () => accounts.remove(id))
  await expect(accounts.connect()).rejects.toThrow('Google 계정 연결을 먼저 마치세요')
  await expect(first).rejects.toThrow('변경되거나 해제된 Google 연결입니다')
  expect(await stored()).toEqual([[], new Map()])
})

test.each(['[{', '{}', '[null]', '[{"id":"primary"}]'])(
  'the unreadable list %s is never overwritten',
  async text => {
    const { kv, accounts, connect } = await withAccounts()
    await kv.set('google.scheduleAccounts', text)
    await expect(accounts.accounts()).rejects.toThrow('기존 자료를 보존했습니다')
    await expect(connect({ email: WORK })).rejects.toThrow('기존 자료를 보존했습니다')
    expect(await kv.get('google.scheduleAccounts')).toBe(text)
  },
)
