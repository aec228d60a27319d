// Draws pictures on a canvas of Chromium, for the synchronous calls of `nativeImage`.
import { type MessagePort, parentPort, workerData } from 'node:worker_threads'
import { chromium, type Page } from 'playwright-core'
import { findChromium } from './chromium.ts'
import type { DrawJob, Drawn } from './images.ts'

let page: Promise<Page> | undefined

parentPort?.on(
  'message',
  async ({ job, done, port }: { job: DrawJob; done?: SharedArrayBuffer; port: MessagePort }) => {
    page ??= open()
    const drawn = await page
      .then(page => draw(page, job))
      .catch(
        (error): Drawn => ({
          bytes: new Uint8Array(),
          width: 0,
          height: 0,
          error: String(error?.message ?? error),
        }),
      )
    port.postMessage(drawn)
    if (!done) return
    const signal = new Int32Array(done)
    Atomics.store(signal, 0, 1)
    Atomics.notify(signal, 0)
  },
)

async function open(): Promise<Page> {
  const context = await chromium.launchPersistentContext(workerData.profile, {
    executablePath: findChromium() ?? 'chromium',
    headless: true,
    chromiumSandbox: process.getuid?.() !== 0,
  })
  return context.pages()[0] ?? context.newPage()
}

async function draw(page: Page, { source, ...job }: DrawJob): Promise<Drawn> {
  const drawn = await page.evaluate(
    async ({ text, width, height, fit, type, quality }) => {
      const bytes = (
        Uint8Array as unknown as { fromBase64(text: string): Uint8Array<ArrayBuffer> }
      ).fromBase64(text)
      const bitmap = await createImageBitmap(new Blob([bytes]))
      const scale = fit ? Math.min(1, width / bitmap.width, height / bitmap.height) : 1
      const size = fit
        ? { width: Math.round(bitmap.width * scale), height: Math.round(bitmap.height * scale) }
        : { width, height }
      const canvas = new OffscreenCanvas(size.width, size.height)
      const pen = canvas.getContext('2d')!
      pen.imageSmoothingQuality = 'high'
      pen.drawImage(bitmap, 0, 0, size.width, size.height)
      const blob = await canvas.convertToBlob({ type, quality })
      const out = new Uint8Array(await blob.arrayBuffer()) as unknown as { toBase64(): string }
      return { text: out.toBase64(), ...size }
    },
    { text: Buffer.from(source).toString('base64'), ...job },
  )
  return { bytes: Buffer.from(drawn.text, 'base64'), width: drawn.width, height: drawn.height }
}
