import { randomUUID } from 'node:crypto'
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { startCloud } from '#local/cloud/cloud.ts'
import { startApp } from '#tests/support/app.ts'
import { choosePictures, drawPicture } from '#tests/support/picture-files.ts'
import { rememberSession } from '#tests/support/signed-in.ts'
import { tempFolder } from '#tests/support/temp-folder.ts'
import { worst } from './key-press.ts'
import type { BenchRow } from './row.ts'
import { bareFloor, scrollThrough } from './task-list.ts'

const ME = 'haneul@example.com'
const VESK = randomUUID()
const STAMPS = { created_at: '2026-01-01T00:00:00.000Z', updated_at: '2026-01-01T00:00:00.000Z' }
const PHOTOS = 20
const PICTURES = 200

/**
 * Typing in a note while twenty photos are prepared and uploaded. The floor is the same typing before they are added.
 */
export async function benchUploads(): Promise<BenchRow[]> {
  await using world = await openBoard()
  const { page, folder } = world
  const photo = await drawPicture(page, '', { width: 4000, height: 3000, type: 'jpeg', grain: true })
  const files = Array.from({ length: PHOTOS }, (_, at) => join(folder, `${at}.jpg`))
  for (const file of files) writeFileSync(file, photo.buffer)
  await page.evaluate(id => orvanel.veskCards.createNote(id, { title: 'Note', body: 'Text' }), VESK)

  const idle = await typeInNote(page, async typed => typed >= 100)
  await choosePictures(page, files)
  const busy = await typeInNote(page, async () => {
    if (await page.locator('.is-upload .late').count()) throw new Error('An upload has failed.')
    return (await page.locator('.card.is-image').count()) === PHOTOS
  })
  return [
    {
      name: 'a key in a note while 20 photos are uploaded',
      measured: worst(busy),
      floor: worst(idle),
      budget: 'frame',
    },
    { name: 'the slowest of those keys', measured: Math.max(...busy), floor: Math.max(...idle) },
  ]
}

/** What the server is asked about the calendar and the storage while a note is typed and saved. */
export async function benchNoteRequests(): Promise<BenchRow[]> {
  await using world = await openBoard()
  const { page, cloud } = world
  await page.evaluate(id => orvanel.veskCards.createNote(id, { title: 'Note', body: 'Text' }), VESK)
  await page.getByRole('button', { name: 'Note', exact: true }).click()
  await page.getByRole('dialog').locator('[contenteditable=true]').click()
  await pause(3000)

  const asked: string[] = []
  void cloud.faults.delay(({ path }) => {
    asked.push(path)
    return false
  }, 0)
  for (const until = Date.now() + 13_000; Date.now() < until; await pause(1500)) {
    await page.keyboard.type('The plan for the day. ', { delay: 60 })
  }
  if (asked.length === 0) throw new Error('The note was not uploaded: nothing was measured.')
  const count = asked.filter(path => /calendar|usage/.test(path)).length
  return [{ name: 'requests to calendar and storage in 13 s of typing', count, maxCount: 0 }]
}

/** A board with pictures from another device. The floor of the download is the size of the visible pictures. */
export async function benchPictureBoard(): Promise<BenchRow[]> {
  await using world = await openBoard()
  const { page, cloud, folder } = world
  const { buffer } = await drawPicture(page, '', { width: 1024, height: 768, type: 'webp', grain: true })
  const rows = Array.from({ length: PICTURES }, (_, at) => ({
    ...{ id: randomUUID(), workspace_id: VESK, storage_attempt: randomUUID(), name: `${at}.jpg` },
    ...{ mime: 'image/jpeg', width: 4000, height: 3000, bytes: 1, ...STAMPS },
  }))
  for (const { id, storage_attempt } of rows) {
    cloud.objects.put(
      'images',
      `${cloud.account(ME).id}/${id}/${storage_attempt}/thumb`,
      'image/webp',
      buffer,
    )
  }
  cloud.changeRows(ME, 'images', rows)
  await page.waitForFunction(count => document.querySelectorAll('.card.is-image').length === count, PICTURES)

  const cached = () =>
    readdirSync(folder, { recursive: true }).filter(name => String(name).endsWith('thumb.webp'))
  let downloaded = 0
  while (downloaded === 0 || downloaded < cached().length) {
    downloaded = cached().length
    await pause(1000)
  }
  const inView = await page
    .locator('.card.is-image')
    .evaluateAll(cards => cards.filter(card => card.getBoundingClientRect().top < innerHeight).length)
  const megabytes = (count: number) => (count * buffer.length) / 1e6

  const downloading = await scrollThrough(page, '.vesk-body')
  await page.waitForFunction(count => document.querySelectorAll('.card img').length === count, PICTURES)
  await page.locator('.vesk-body').evaluate(body => body.scrollTo(0, 0))
  const loaded = await scrollThrough(page, '.vesk-body')
  const floor = (await bareFloor()).scrolling
  return [
    {
      name: 'downloaded on opening a board of 200 pictures',
      ...{ measured: megabytes(downloaded), floor: megabytes(inView), unit: 'MB', budget: 3 },
    },
    { name: 'a frame while they scroll and download', measured: downloading, floor, budget: 'frame' },
    { name: 'a frame while they scroll again', measured: loaded, floor, budget: 'frame' },
  ]
}

async function openBoard() {
  const folder = tempFolder()
  const cloud = await startCloud({ folder: join(folder.path, 'cloud') })
  cloud.changeRow(ME, 'workspaces', VESK, { name: 'Photos', ...STAMPS })
  const userData = join(folder.path, 'app')
  rememberSession(userData, cloud, ME)
  const app = await startApp({ userData, env: cloud.environment })
  const page = await app.window()
  await page.getByRole('button', { name: 'Photos', exact: true }).click()
  await page.locator('.card').waitFor()
  return {
    ...{ page, cloud, folder: folder.path },
    async [Symbol.asyncDispose]() {
      await app.close()
      await cloud.stop()
      folder.remove()
    },
  }
}

/**
 * Types until `isDone`, and answers for each key how long it waited for the page, plus the time of its handlers and
 * its frame. Every key counts: the best of several rounds would hide those that waited for an upload.
 */
async function typeInNote(page: Page, isDone: (typed: number) => Promise<boolean>): Promise<number[]> {
  await page.getByRole('button', { name: 'Note', exact: true }).click()
  const text = page.getByRole('dialog').locator('[contenteditable=true]')
  await text.click()
  const times = await text.evaluateHandle(text => {
    const times: number[] = []
    let pressed = 0
    text.addEventListener('keydown', key => {
      pressed = key.timeStamp
    })
    text.addEventListener('input', () => {
      const handled = performance.now() - pressed
      requestAnimationFrame(() => {
        const began = performance.now()
        const { port1, port2 } = new MessageChannel()
        port1.onmessage = () => times.push(handled + performance.now() - began)
        port2.postMessage(null)
      })
    })
    return times
  })
  for (let typed = 0; typed % 10 > 0 || !(await isDone(typed)); typed++) {
    await page.keyboard.press(typed % 6 ? 'a' : 'Space')
    await pause(80)
  }
  await page.getByRole('dialog').press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  return times.jsonValue()
}
