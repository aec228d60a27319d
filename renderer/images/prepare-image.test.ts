import { afterEach, expect, test, vi } from 'vitest'
import { bytesOf, pngHeader } from '#shared/images/testing.ts'
import { t } from '#shared/language/translate.ts'
import type { WorkerRequest } from './copies-worker.ts'
import { prepareImage } from './prepare-image.ts'

afterEach(() => vi.unstubAllGlobals())

test.each([
  ['another type', 'image/bmp', bytesOf('BM'), 'images.unsupported'],
  ['an empty file', 'image/png', bytesOf(), 'images.originalSize'],
  ['a byte too many', 'image/png', new Uint8Array(33_554_433), 'images.originalSize'],
  ['a JPEG called a PNG', 'image/png', bytesOf(0xff, 0xd8, 0xff), 'errors.imageSignature'],
  ['a header cut off', 'image/png', pngHeader(1, 1).slice(0, 23), 'images.decodeFailed'],
  ['pixels cut off', 'image/png', pngHeader(1, 1), 'images.decodeFailed'],
  ['a side too long', 'image/png', pngHeader(20_001, 10), 'images.dimensions'],
  ['a bomb', 'image/png', pngHeader(10_000, 10_001), 'images.pixels'],
] as const)('%s is refused and never decoded', async (_, type, bytes, message) => {
  const tasks: string[] = []
  class ReadingWorker {
    onmessage?: (message: { data: unknown }) => void
    postMessage({ task }: WorkerRequest) {
      tasks.push(task)
      this.onmessage?.({ data: { original: bytes } })
    }
    terminate() {}
  }
  vi.stubGlobal('Worker', ReadingWorker)
  await expect(prepareImage(new File([bytes], 'a', { type }), new Date())).rejects.toThrow(t(message))
  expect(tasks).not.toContain('copy')
})
