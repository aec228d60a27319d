import { statSync } from 'node:fs'
import { get } from 'node:http'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { folderForTest } from '#tests/support/test-folder.ts'
import { startCloud } from './cloud.ts'

async function running(folder = folderForTest()) {
  const cloud = await startCloud({ folder })
  onTestFinished(() => cloud.stop())
  return cloud
}

test('a request with a malformed address is refused, and the cloud goes on', async () => {
  const { config } = await running()
  for (const origin of [config.url, config.powersyncUrl, config.apiUrl]) {
    for (const path of ['//', '//[', '/%', '/storage/v1/object/%E0']) {
      const status = await new Promise((done, fail) => {
        get(origin, { path }, answer => done(answer.resume().statusCode)).on('error', fail)
      })
      expect(status).toBeGreaterThanOrEqual(400)
    }
  }
})

test('a form of another site makes no account', async () => {
  const { config } = await running()
  const query = 'redirect_to=http://127.0.0.1:1/&code_challenge=c&code_challenge_method=s256'
  const address = `${config.url}/auth/v1/authorize?${query}`
  const answer = await fetch(address, {
    method: 'POST',
    headers: { origin: 'https://example.com' },
    body: new URLSearchParams({ email: 'planted@example.com' }),
    redirect: 'manual',
  })
  expect(answer.status).toBe(403)
  expect(await (await fetch(address)).text()).not.toContain('planted')
})

test('each folder has a key of its own, which lasts and which only its owner can read', async () => {
  const folder = folderForTest()
  const first = await startCloud({ folder })
  await first.stop()
  const { publishableKey } = (await running(folder)).config
  expect(publishableKey).toBe(first.config.publishableKey)
  expect((await running()).config.publishableKey).not.toBe(publishableKey)
  if (process.platform !== 'win32') expect(statSync(join(folder, 'cloud.sqlite')).mode & 0o077).toBe(0)
})
