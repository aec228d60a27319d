import { statSync } from 'node:fs'
import { get, request } from 'node:http'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { folderForTest } from '#tests/support/test-folder.ts'
import { startCloud } from './cloud.ts'

async function running(folder = folderForTest()) {
  const cloud = await startCloud({ folder })
  onTestFinished(() => cloud.stop())
  return cloud
}

test('a request with a malformed address is refused, and the cloud keeps running', async () => {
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

test('a form on another site can’t create an account', async () => {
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

test('each start has a new key, and only the owner can read the stored files', async () => {
  const folder = folderForTest()
  const first = await startCloud({ folder })
  await first.stop()
  expect((await running(folder)).config.publishableKey).not.toBe(first.config.publishableKey)
  if (process.platform !== 'win32') expect(statSync(join(folder, 'cloud.sqlite')).mode & 0o077).toBe(0)
})

test('without a token, only small requests are accepted; with one, a lot can be uploaded', async () => {
  const cloud = await running()
  const { config } = cloud
  const send = (origin: string, token = '') =>
    fetch(`${origin}/rest/v1/rpc/orvanel_apply`, {
      method: 'POST',
      headers: { apikey: config.publishableKey, authorization: `Bearer ${token}` },
      body: JSON.stringify({ filling: 'x'.repeat(2 * 1024 ** 2) }),
    })
  for (const origin of [config.url, config.powersyncUrl, config.apiUrl]) {
    await expect(send(origin)).rejects.toThrow()
  }
  expect((await send(config.url, cloud.accessToken('haneul@example.com'))).status).toBe(404)

  // With another host name, the body isn't read.
  const { port } = new URL(config.url)
  const status = new Promise((done, fail) => {
    const sending = request({ port, method: 'POST', headers: { host: 'example.com', 'content-length': 10 } })
    sending.on('response', answer => done(answer.resume().statusCode)).on('error', fail)
    sending.write('x')
  })
  expect(await status).toBe(421)
})
