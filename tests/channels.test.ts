import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { methods } from '#window-api/methods.ts'
import { startApp } from './support/app.ts'
import { startSignedIn } from './support/signed-in.ts'
import { folderForFile } from './support/test-folder.ts'

const userData = folderForFile()

const names = Object.entries(methods).flatMap(([space, list]) =>
  Object.keys(list).map(name => `${space}:${name}`),
)
const lasting = (name: string) => /^(account|updates|appearance|language):/.test(name)

/** Sends each request without arguments; returns the answers and the messages of the refusals. */
const askAll = (page: Page, names: string[]) =>
  page.evaluate(async names => {
    const api = orvanel as unknown as Record<string, Record<string, () => Promise<unknown>>>
    const outcomes: Record<string, unknown> = {}
    for (const name of names) {
      const [space = '', method = ''] = name.split(':')
      outcomes[name] = await api[space]?.[method]?.().catch(({ message }) => message.split('Error: ').pop())
    }
    return outcomes
  }, names)

const unserved = (outcomes: Record<string, unknown>) =>
  Object.keys(outcomes).filter(name => String(outcomes[name]).includes('No handler registered'))

test('before the sign-in, a window can only use the requests for the account and the device', async () => {
  await using app = await startApp()
  const asked = names.filter(name => name !== 'account:signOut')
  expect(unserved(await askAll(await app.window(), asked))).toEqual(names.filter(name => !lasting(name)))
})

const withoutServices: [string | object | null, RegExp][] = [
  [{ state: 'no-credentials' }, /^calendar:status/],
  ['.env에 GOOGLE_CLIENT_ID / GOOGLE_CLIENT_SECRET을 넣고 앱을 재시작하세요', /^calendar:connect/],
  [[{ step: '연결 확인', ok: false, detail: 'Google Calendar가 연결되지 않았습니다' }], /^calendar:probe/],
  ['Google Calendar가 연결되지 않았습니다', /^calendar:dedupe/],
  ['Google Calendar가 아직 연결되지 않았습니다', /^plan:(rules|today)/],
  [[{ id: 'primary', connected: false }], /^schedule:accounts/],
  ['기록·계획 계정을 먼저 연결하고 확인하세요', /^schedule:connectAccount/],
  ['Google 일정 접근을 먼저 연결하세요', /^schedule:calendars/],
  ['오르바넬에 다시 로그인하세요', /^images:usage/],
]

test('an open profile answers every request, or says which service is not connected', async () => {
  await using app = await startSignedIn({ userData })
  const main = await app.window()
  await main.getByRole('button', { name: '설정', exact: true }).waitFor()
  const asked = names.filter(name => !lasting(name))
  const outcomes = await askAll(main, asked)
  expect(unserved(outcomes)).toEqual([])
  for (const [outcome, pattern] of withoutServices) {
    const meant = asked.filter(name => pattern.test(name))
    expect(meant).not.toEqual([])
    expect(outcomes).toMatchObject(Object.fromEntries(meant.map(name => [name, outcome])))
  }
  // None of these requests without arguments has stored anything.
  expect(await main.evaluate(() => Promise.all([orvanel.items.list(), orvanel.workspaces.list()]))).toEqual([
    [],
    [],
  ])
  expect(await app.quit()).toBe(0)
})
