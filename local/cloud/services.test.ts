import { createClient } from '@supabase/supabase-js'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { folderForFile } from '#tests/support/test-folder.ts'
import { type Cloud, startCloud } from './cloud.ts'

const ME = 'haneul@example.com'
const OTHER = 'seoyun@example.com'
const VESK = '20000000-0000-4000-8000-000000000000'
const folder = folderForFile()
let cloud: Cloud
beforeAll(async () => {
  cloud = await startCloud({ folder })
})
afterAll(async () => {
  await cloud.stop()
})

const client = (email: string) =>
  createClient(cloud.config.url, cloud.config.publishableKey, {
    accessToken: async () => cloud.accessToken(email),
  })

test('an account reads its own rows and files, and nobody else’s', async () => {
  cloud.changeRow(ME, 'workspaces', VESK, { name: 'Desk', created_at: '1', updated_at: '1' })
  const picture = `${cloud.account(ME).id}/picture/1/thumb`
  cloud.objects.put('images', picture, 'image/png', new Uint8Array([1, 2, 3]))

  const row = (email: string) =>
    client(email).from('workspaces').select('id,deleted_at').eq('id', VESK).limit(1).maybeSingle()
  expect((await row(ME)).data).toEqual({ id: VESK, deleted_at: null })
  expect(await row(OTHER)).toMatchObject({ data: null, error: null })

  const file = (email: string) => client(email).storage.from('images').download(picture)
  expect(new Uint8Array(await (await file(ME)).data!.arrayBuffer())).toEqual(new Uint8Array([1, 2, 3]))
  expect((await file(OTHER)).error).toBeTruthy()

  cloud.objects.remove('images', `${cloud.account(ME).id}/picture`)
  expect((await file(ME)).error).toBeTruthy()
})

test('calendar routes answer until the account’s deletion has begun', async () => {
  const headers = { authorization: `Bearer ${cloud.accessToken(ME)}` }
  const calendar = () => fetch(`${cloud.config.apiUrl}/calendar/status`, { headers })
  expect(await (await calendar()).json()).toEqual({ enabled: false, state: 'no-credentials', pending: 0 })
  const prepare = (confirm: string) =>
    fetch(`${cloud.config.apiUrl}/account/deletion/prepare`, {
      method: 'POST',
      headers,
      body: JSON.stringify({ confirm }),
    })
  expect((await prepare('delete')).status).toBe(400)
  expect((await calendar()).status).toBe(200)
  expect((await prepare('계정 삭제')).status).toBe(200)
  expect((await calendar()).status).toBe(410)
})
