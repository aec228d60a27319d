import { randomUUID } from 'node:crypto'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  afterAll,
  afterEach,
  beforeAll,
  beforeEach,
  describe,
  expect,
  onTestFinished,
  test,
  vi,
} from 'vitest'
import { type Cloud, startCloud } from '#local/cloud/cloud.ts'
import { AccountManager, type AccountManagerOptions } from '#main/account/account-manager.ts'
import { SecureAccountStorage } from '#main/account/storage.ts'
import { testSealing } from '#main/account/testing.ts'
import { openTestItems, type TestItems } from '#main/items/testing.ts'
import { bytesOf, preparedImage } from '#shared/images/testing.ts'
import { refusalText } from '#shared/language/refusal.ts'
import { translateError } from '#shared/language/translate-error.ts'
import type { Image } from '#shared/records/image.ts'
import type { ImageUploadResult, PreparedImage } from '#shared/records/image-store.ts'
import { folderForFile, folderForTest } from '#tests/support/test-folder.ts'
import { DesktopImages } from './desktop-images.ts'

const UPLOAD = '/v1/images'
const PURGE = '/v1/images/purge'
const IMAGE_ROW = '/rest/v1/images'

const cloudFolder = folderForFile()
let cloud: Cloud
beforeAll(async () => {
  cloud = await startCloud({ folder: cloudFolder })
})
afterAll(() => cloud.stop())

// One signed-in device without device sync: the tests copy rows to the cloud themselves.
let me: string
let directory: string
let account: AccountManager
let device: TestItems
let vesk: string
let store: DesktopImages
const savePath = vi.fn<(name: string) => Promise<string | null>>()

beforeEach(async () => {
  me = `${randomUUID()}@example.com`
  directory = folderForTest()
  const session = cloud.session(me)
  const storage = new SecureAccountStorage(join(directory, 'account-session.bin'), testSealing)
  const principal = { authOrigin: cloud.config.url, userId: session.user.id, email: me }
  storage.remember(principal, { 'orvanel-auth': JSON.stringify(session) })
  const options: Partial<AccountManagerOptions> = { storage, config: cloud.config, notify() {} }
  account = new AccountManager(options as AccountManagerOptions)
  await account.start()
  device = await openTestItems()
  vesk = await newVesk()
  cloud.changeRow(me, 'workspaces', vesk, { name: '잡지', created_at: '1', updated_at: '1' })
  store = launch()
})
afterEach(() => {
  store.stop()
  account.stop()
})

const launch = () =>
  new DesktopImages({
    ...device,
    account: () => account,
    owner: cloud.account(me).id,
    origin: cloud.config.apiUrl,
    directory,
    savePath,
  })

const newVesk = async () => (await device.workspaces.create('잡지')).id
const add = (changes?: Partial<PreparedImage>) =>
  store.add({ workspaceId: vesk, image: preparedImage(changes) })
const retry = (result: ImageUploadResult) => store.retry('retryToken' in result ? result.retryToken : '')
const cardsOf = async (id: string) => (await device.cards.list(id)).filter(card => card.kind === 'image')
const cached = () => readdirSync(join(directory, 'image-cache'))
const objectPath = ({ id, storageAttempt }: Image, variant: string) =>
  [cloud.account(me).id, id, storageAttempt, variant].join('/')
const holdDownload = (image: Image) =>
  cloud.faults.hold(`/storage/v1/object/images/${objectPath(image, 'thumb')}`)

async function stored(changes?: Partial<PreparedImage>): Promise<Image> {
  const result = await add(changes)
  if (result.state !== 'ready') throw new Error(result.error)
  return result.image
}

/** A picture in the trash, here and in the cloud. */
async function binned() {
  const { id, deletedAt } = await store.bin((await stored()).id)
  cloud.changeRow(me, 'images', id, { deleted_at: deletedAt })
  return { id, seenDeletedAt: deletedAt! }
}

async function expectStoredOnce(result: ImageUploadResult) {
  expect(result.state).toBe('ready')
  expect([cloud.rows(me, 'images').length, (await cardsOf(vesk)).length]).toEqual([1, 1])
}

describe('uploading', () => {
  test('a picture gets a row, a card and cached copies', async () => {
    await expectStoredOnce(await add())
    const [image] = await store.list(vesk)
    expect(readdirSync(join(directory, 'image-cache', image!.id))).toEqual(['display.webp', 'thumb.webp'])
    expect(await store.usage()).toEqual({ used: 76, reserved: 0, quota: 1024 ** 3 })
    expect(await device.rows('images')).toMatchObject([{ tag_ids: null }])
  })

  test('after a lost answer, a retry finds the picture without sending it again', async () => {
    void cloud.faults.dropAnswer(UPLOAD)
    const failed = await add()
    expect(failed).toMatchObject({ state: 'failed', error: refusalText('imageRetry') })
    const sent = vi.spyOn(globalThis, 'fetch')
    await expectStoredOnce(await retry(failed))
    expect(sent.mock.calls.map(([, init]) => init?.method)).toEqual(['GET'])
    sent.mockRestore()
    await expect(retry(failed)).rejects.toThrow(refusalText('imageRetryMissing'))
  })

  test('a busy server gets four requests', async () => {
    for (let count = 0; count < 5; count++) void cloud.faults.refuse(UPLOAD, 503, { reason: 'busy' })
    const failed = await add()
    expect(failed).toMatchObject({ state: 'failed', error: refusalText('imageRetry') })
    await expectStoredOnce(await retry(failed))
  })

  test.each<[number, object, string | RegExp]>([
    [410, {}, refusalText('imageGone')],
    [409, { reason: 'uploading' }, refusalText('imageUploading')],
    [409, {}, refusalText('imageMismatch')],
    [429, { retryAfterSeconds: 60 }, /^잠시 올리기를 멈췄어요\. .*\d:\d\d.* 뒤 다시 시도해 주세요$/],
    [429, {}, refusalText('imageRetry')],
    [503, { reason: 'cleanup_unavailable' }, refusalText('imageCleanup')],
    [400, {}, refusalText('imageBadRequest')],
    [200, { image: { id: 'other' } }, refusalText('imageServerRow')],
    [200, { filler: 'x'.repeat(65_536) }, refusalText('imageResponse')],
  ])('the answer %i has its message (%#)', async (status, body, message) => {
    void cloud.faults.refuse(UPLOAD, status, body)
    expect(await add()).toMatchObject({ state: 'failed', error: expect.stringMatching(message) })
    expect(await store.list(vesk)).toEqual([])
  })

  test('a full store says how much space is needed and left, in both languages', async () => {
    cloud.setImageQuota(me, { quota: 3 * 1024 ** 2, reserved: 2 * 1024 ** 2 })
    const original = new Uint8Array(3 * 1024 ** 2)
    original.set(preparedImage().original)
    const { error } = (await add({ original })) as { error: string }
    expect(translateError(error, 'en-US')).toBe('This image needs 3.0MiB. Available space: 1.0MiB.')
  })

  test('an upload waits up to twenty seconds until the back end has its vesk', async () => {
    cloud.deleteRow(me, 'workspaces', vesk)
    const asked = cloud.faults.delay('/rest/v1/workspaces', 0)
    const adding = add()
    await asked
    device.pass(1)
    const failed = await adding
    expect(failed).toMatchObject({ error: refusalText('imageVeskSync') })

    const askedAgain = cloud.faults.delay('/rest/v1/workspaces', 0)
    const retrying = retry(failed)
    await askedAgain
    cloud.changeRow(me, 'workspaces', vesk, { name: '잡지', created_at: '1', updated_at: '1' })
    await expectStoredOnce(await retrying)
  })

  test('a picture that can’t get a card yet stays pending', async () => {
    device.sync.synced = false
    await device.db.execute('DELETE FROM kv')
    const pending = await add()
    expect(pending.state).toBe('pending-sync')
    device.sync.synced = true
    await expectStoredOnce(await retry(pending))
  })

  test('a cancelled upload can be retried; two retries make one upload', async () => {
    const held = cloud.faults.hold(UPLOAD)
    const adding = add()
    await held
    await store.cancelUploads()
    const failed = await adding
    expect(failed).toMatchObject({ error: refusalText('imageCanceled') })
    const [first, second] = await Promise.all([retry(failed), retry(failed)])
    expect(second).toBe(first)
    await expectStoredOnce(first)
  })

  test('twenty failed uploads are kept, until one is discarded', async () => {
    vi.spyOn(account, 'accessToken').mockResolvedValue(null)
    const failed = await Promise.all(Array.from({ length: 20 }, () => add()))
    expect(failed[0]).toMatchObject({ error: refusalText('couldNotReachOrvanel') })
    await expect(add()).rejects.toThrow(refusalText('imageRetained'))
    await store.discard((failed[0] as { retryToken: string }).retryToken)
    expect((await add()).state).toBe('failed')
  })

  test('an answer that arrives after the account has changed is not recorded', async () => {
    const held = cloud.faults.hold(UPLOAD)
    const adding = add()
    const release = await held
    vi.spyOn(account, 'status').mockReturnValue({ ...account.status(), phase: 'restarting' })
    release()
    expect(await adding).toMatchObject({ error: refusalText('theAccountHasChanged') })
    expect(await device.rows('images')).toEqual([])
  })
})

describe('reading', () => {
  test('a copy is downloaded once, and again when the cached file is damaged', async () => {
    const { id } = await stored()
    const thumb = `data:image/webp;base64,${Buffer.from(preparedImage().thumb).toString('base64')}`
    writeFileSync(join(directory, 'image-cache', id, 'thumb.webp'), 'damaged')
    const download = vi.spyOn(account, 'downloadImage')
    expect([await store.read(id, 'thumb'), await store.read(id, 'thumb')]).toEqual([thumb, thumb])
    expect(download).toHaveBeenCalledTimes(1)

    vi.spyOn(account, 'status').mockReturnValue({ ...account.status(), state: 'needs-login' })
    expect(await store.read(id, 'thumb')).toBe(thumb)
    await store.clearCache()
    await expect(store.read(id, 'thumb')).rejects.toThrow(refusalText('signInToOrvanelAgain'))
  })

  test('only a GIF is read in its original, and only at its stored size', async () => {
    await expect(store.read((await stored()).id, 'original')).rejects.toThrow(
      refusalText('imageOriginalRead'),
    )
    const gif = await stored({ mime: 'image/gif', original: bytesOf('GIF89a') })
    expect(await store.read(gif.id, 'original')).toBe('data:image/gif;base64,R0lGODlh')
    cloud.objects.put('images', objectPath(gif, 'original'), 'image/gif', bytesOf('GIF89a!'))
    await expect(store.read(gif.id, 'original')).rejects.toThrow(refusalText('imageReadBytes'))
  })

  test('four downloads run at once', async () => {
    const image = await stored()
    await store.clearCache()
    const download = vi.spyOn(account, 'downloadImage')
    const held = Array.from({ length: 4 }, () => holdDownload(image))
    const reads = Promise.allSettled(Array.from({ length: 6 }, () => store.read(image.id, 'thumb')))
    await Promise.all(held)
    await store.cancelUploads()
    expect(await reads).toMatchObject(Array(6).fill({ reason: { message: refusalText('imageCanceled') } }))
    expect(download).toHaveBeenCalledTimes(4)
    // No slot was lost.
    await Promise.all(Array.from({ length: 6 }, () => store.read(image.id, 'thumb')))
  })

  test('a synced row can’t lead to another path', async () => {
    const { id } = await stored()
    await store.clearCache()
    await device.db.execute("UPDATE images SET storage_attempt = '../../other'")
    await expect(store.read(id, 'thumb')).rejects.toThrow(refusalText('imageId'))
  })

  test.each([
    ['붙여 넣은 이미지 2026-03-02 09.00', '붙여 넣은 이미지 2026-03-02 09.00.png'],
    [`${'a'.repeat(251)}.PNG`, `${'a'.repeat(251)}.PNG`],
  ])('an original is saved under a name with its extension (%#)', async (name, proposed) => {
    const folder = folderForTest()
    savePath.mockImplementation(async name => join(folder, name))
    await store.saveOriginal((await stored({ name })).id)
    expect(readdirSync(folder)).toEqual([proposed])
    expect(new Uint8Array(readFileSync(join(folder, proposed)))).toEqual(preparedImage().original)
  })

  test('an original that can’t be written says what to check, and leaves nothing behind', async () => {
    const folder = folderForTest()
    const { id } = await stored()
    savePath.mockResolvedValueOnce(join(folder, 'gone', 'a.png'))
    await expect(store.saveOriginal(id)).rejects.toThrow(refusalText('fileNotSaved'))
    expect(readdirSync(folder)).toEqual([])
  })

  test('the cache keeps only pictures that have a row, in the trash or not', async () => {
    const [gone, kept] = [await stored(), await binned()]
    await device.db.execute('DELETE FROM images WHERE id = ?', [gone.id])
    await store.cleanCache()
    expect(cached()).toEqual([kept.id])
  })
})

describe('the trash', () => {
  const none = { purged: [], skipped: [], pending: [] }
  const restore = ({ id, seenDeletedAt }: { id: string; seenDeletedAt: string }, target = vesk) =>
    store.restore(id, seenDeletedAt, target)

  test('a picture whose vesk is deleted is restored to another vesk', async () => {
    const entry = await binned()
    expect(await store.trashed()).toMatchObject([
      { purgeAt: '2026-04-01T09:00:00.000Z', pendingPurge: false },
    ])
    await device.workspaces.delete(vesk)
    const other = await newVesk()
    await restore(entry, other)
    expect(await cardsOf(other)).toMatchObject([{ refId: entry.id }])
  })

  test('a purge waits until the back end knows of the deletion, even across a restart', async () => {
    const { id, deletedAt } = await store.bin((await stored()).id)
    expect(await store.purge([{ id, seenDeletedAt: deletedAt! }])).toEqual({ ...none, pending: [id] })
    expect(await store.trashed()).toMatchObject([{ pendingPurge: true }])

    cloud.changeRow(me, 'images', id, { deleted_at: deletedAt })
    store = launch()
    expect(await store.flushPurges()).toEqual({ ...none, purged: [id] })
    expect([cloud.rows(me, 'images'), await store.trashed(), cached()]).toEqual([[], [], []])
    expect(await store.flushPurges()).toEqual(none)
  })

  test('if the back end is unreachable, a flush asks it once and keeps every entry', async () => {
    const entries = [await binned(), await binned()]
    void cloud.faults.refuse(IMAGE_ROW, 503)
    expect((await store.purge(entries)).pending).toHaveLength(2)
    expect((await store.flushPurges()).purged).toHaveLength(2)
  })

  test('an unreachable purge route is asked once for all pictures', async () => {
    const entries = [await binned(), await binned(), await binned()]
    void cloud.faults.dropAnswer(PURGE)
    expect((await store.purge(entries)).pending).toHaveLength(3)
    expect((await store.flushPurges()).purged).toHaveLength(3)
  })

  test('a picture whose deletion time has changed is skipped', async () => {
    const { id } = await binned()
    expect(await store.purge([{ id, seenDeletedAt: '2020-01-01' }])).toEqual({ ...none, skipped: [id] })
  })

  test('a picture restored while a flush is waiting is not destroyed', async () => {
    const entry = await binned()
    const held = cloud.faults.hold(IMAGE_ROW)
    const purging = store.purge([entry])
    const release = await held
    await restore(entry)
    expect(await device.kv.get(`image-purge:${entry.id}`)).toBeNull()
    release()
    expect(await purging).toEqual({ ...none, skipped: [entry.id] })
    expect(cloud.rows(me, 'images')).toHaveLength(1)
  })

  test('a restore waits for a purge request under way, and is then refused', async () => {
    const entry = await binned()
    const held = cloud.faults.hold(PURGE)
    const purging = store.purge([entry])
    const release = await held
    const restoring = restore(entry)
    // A restore that didn't wait would have finished during these two requests.
    await store.usage()
    await store.usage()
    release()
    await expect(restoring).rejects.toThrow(refusalText('imageGone'))
    expect((await purging).purged).toEqual([entry.id])
  })

  test('after a purge without an answer, a restore asks the server first', async () => {
    const [kept, destroyed] = [await binned(), await binned()]
    void cloud.faults.refuse(PURGE, 500)
    await store.purge([kept])
    await restore(kept)
    void cloud.faults.dropAnswer(PURGE)
    expect((await store.purge([destroyed])).pending).toEqual([destroyed.id])
    await expect(restore(destroyed)).rejects.toThrow(refusalText('imageGone'))
  })

  test('a purge that joins a running flush is sent too', async () => {
    const [first, second] = [await binned(), await binned()]
    const held = cloud.faults.hold(PURGE)
    const purging = store.purge([first])
    const release = await held
    const joining = store.purge([second])
    await expect.poll(() => device.kv.get(`image-purge:${second.id}`)).not.toBeNull()
    release()
    expect([(await purging).purged, (await joining).purged]).toEqual([[first.id], [second.id]])
  })

  test('a purge that joins a flush without an answer doesn’t wait for a time-out of its own', async () => {
    const [first, second] = [await binned(), await binned()]
    const limit = new AbortController()
    const timeout = vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(limit.signal)
    onTestFinished(() => timeout.mockRestore())
    const held = cloud.faults.hold(IMAGE_ROW)
    const purging = store.purge([first])
    const release = await held
    const joining = store.purge([second])
    await expect.poll(() => device.kv.get(`image-purge:${second.id}`)).not.toBeNull()
    limit.abort()
    expect([(await purging).pending, (await joining).pending]).toEqual([[first.id], [second.id]])
    release()
    expect((await store.flushPurges()).purged).toHaveLength(2)
  })

  test('a picture is purged although many earlier purges are waiting', async () => {
    const entry = await binned()
    for (let at = 100; at < 200; at++) {
      await device.kv.set(`image-purge:00000000-0000-4000-8000-000000000${at}`, entry.seenDeletedAt)
    }
    expect((await store.purge([entry])).purged).toEqual([entry.id])
  })

  test('an unreadable purge entry stops the flush and is kept', async () => {
    await device.kv.set(`image-purge:${vesk}`, 'soon')
    await expect(store.flushPurges()).rejects.toThrow(refusalText('imagePendingRead'))
    expect(await device.kv.get(`image-purge:${vesk}`)).toBe('soon')
  })
})
