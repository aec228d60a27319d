import { setImmediate as settle } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { preparedImage } from '#shared/images/testing.ts'
import { t } from '#shared/language/translate.ts'
import type { Image } from '#shared/records/image.ts'
import type { ImageUploadResult } from '#shared/records/image-store.ts'
import { ImageUploadQueue } from './upload-queue.ts'

const image = { id: 'picture' } as Image
const ready: ImageUploadResult = { state: 'ready', image }
const failed: ImageUploadResult = { state: 'failed', retryToken: 'token', error: '끊겼어요' }
/** The size of all three variants of `preparedImage()`. */
const BYTES = 76

function open() {
  const answers: ((result: ImageUploadResult) => void)[] = []
  const sent = () => new Promise<ImageUploadResult>(resolve => answers.push(resolve))
  const client = {
    add: vi.fn(sent),
    retry: vi.fn(sent),
    discard: vi.fn(async () => {}),
    usage: vi.fn(async () => ({ used: 10, reserved: 5, quota: 15 + BYTES })),
  }
  const [prepare, online] = [vi.fn(async () => preparedImage()), vi.fn(() => true)]
  const queue = new ImageUploadQueue('vesk', client, prepare, online)
  const first = () => queue.snapshot()[0]!
  return {
    ...{ queue, client, prepare, online, first },
    states: () => queue.snapshot().map(entry => entry.state),
    async add(count = 1) {
      const tooMany = queue.add(Array.from({ length: count }, (_, at) => new File([], `${at}.png`)))
      await settle()
      return tooMany
    },
    answer(result: ImageUploadResult) {
      answers.shift()!(result)
      return settle()
    },
    retry() {
      queue.retry(first().key)
      return settle()
    },
  }
}

test('the first twenty files are uploaded, two at a time', async () => {
  const { add, answer, states, first } = open()
  expect(await add(25)).toBe(true)
  expect(states()).toEqual(['uploading', 'uploading', ...Array(18).fill('queued')])
  await answer(ready)
  expect(states()).toEqual(['uploading', 'uploading', ...Array(17).fill('queued')])
  expect(first().name).toBe('1.png')
})

test('retrying prepares a picture that failed offline, but not one that was already prepared and too large', async () => {
  const { add, retry, first, client, prepare, online } = open()
  online.mockReturnValueOnce(false)
  await add()
  expect(first()).toMatchObject({ state: 'failed', error: t('images.offline') })

  client.usage.mockResolvedValueOnce({ used: 10, reserved: 6, quota: 15 + BYTES })
  await retry()
  expect(first().error).toContain('남은 공간은')
  expect(client.add).not.toHaveBeenCalled()

  client.usage.mockRejectedValueOnce(new Error('no answer'))
  await retry()
  expect(first()).toMatchObject({ state: 'uploading', error: undefined, width: 300 })
  expect(prepare).toHaveBeenCalledTimes(1)
})

test('a failed upload drops its bytes, is retried by its token, and is discarded when removed', async () => {
  const { queue, add, answer, retry, first, client, states } = open()
  await add()
  await answer(failed)
  expect(first()).toMatchObject({ state: 'failed', error: '끊겼어요', file: undefined, prepared: undefined })
  await retry()
  queue.remove(first().key)
  expect([states(), client.retry.mock.calls, client.add.mock.calls.length]).toEqual([
    ['uploading'],
    [['token']],
    1,
  ])
  await answer(failed)
  queue.remove(first().key)
  expect([states(), client.discard.mock.calls]).toEqual([[], [['token']]])
})

test('an entry that waits for sync is removed when its picture arrives', async () => {
  const { queue, add, answer, states, client } = open()
  await add()
  await answer({ state: 'pending-sync', image, retryToken: 'token', error: '대기' })
  queue.reconcile(new Set(['other']))
  expect(states()).toEqual(['pending-sync'])
  queue.reconcile(new Set([image.id]))
  expect([states(), client.discard.mock.calls]).toEqual([[], [['token']]])
})

test('after a stop nothing more is sent, late tokens are discarded, and running uploads still count for the limit', async () => {
  const { queue, add, answer, states, client, prepare } = open()
  const preparing = Promise.withResolvers<ReturnType<typeof preparedImage>>()
  prepare.mockReturnValueOnce(preparing.promise)
  await add(3)
  queue.stop()
  await add()
  expect(states()).toEqual(['queued'])

  preparing.resolve(preparedImage())
  await answer(failed)
  expect([states(), client.add.mock.calls.length, client.discard.mock.calls]).toEqual([
    ['uploading'],
    2,
    [['token']],
  ])
})
