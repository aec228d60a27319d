import type { Page } from 'playwright-core'
import { startGoogle } from '#local/google/google.ts'
import { addDays, dateKey, mondayOf } from '#shared/dates/date-key.ts'
import { deviceZone } from '#shared/dates/wall-clock.ts'
import { type App, startApp } from '#tests/support/app.ts'
import { connectCalendar } from '#tests/support/calendar.ts'
import { block, dragTo, grab, openCalendar } from '#tests/support/calendar-screen.ts'
import { button } from '#tests/support/items-page.ts'
import { livedInProfile } from '#tests/support/lived-in.ts'
import { startSignedIn } from '#tests/support/signed-in.ts'
import { tempFolder } from '#tests/support/temp-folder.ts'
import { worst } from './key-press.ts'
import type { BenchRow } from './row.ts'
import { bareFloor } from './task-list.ts'
import { countBytes, untilQuiet } from './traffic.ts'

const EVENTS = 500
const ROUNDS = 3
const KB = 1000
const monday = mondayOf(dateKey(new Date()))

/**
 * A week of 500 events in the real window: the longest frame while it scrolls and during each gesture,
 * compared with a page of plain lines; and the time from the click to the painted snapshot without any
 * answer, compared with an empty week.
 */
export async function benchCrowdedWeek(): Promise<BenchRow[]> {
  using folder = tempFolder()
  await using google = await startGoogle()
  await using app = await startSignedIn({ userData: folder.path, env: google.environment })
  await connectCalendar(app, google, 'device')
  const page = await app.window()
  await openCalendar(page)
  const emptyWeek = await fastest(() => timeSnapshot(app, page, 0))

  const me = google.account()
  for (let at = 0; at < EVENTS; at++) me.insert(me.email, crowdedEvent(at))
  await button(page, '일정 새로고침').click()
  await block(page, `회의 ${EVENTS - 1}`).waitFor()
  const snapshot = await fastest(() => timeSnapshot(app, page, EVENTS))

  const floor = (await bareFloor()).scrolling
  await untilQuiet(app)
  const frames = async (name: string, during: () => Promise<void>): Promise<BenchRow> => ({
    name,
    measured: await fastest(() => worstFrame(page, during)),
    floor,
    budget: 'frame',
  })
  // The event at 10:00 on Wednesday.
  const moved = page.locator('.cal-ev[aria-label^="회의 212,"]')
  return [
    { name: 'the stored week of 500 events, nothing answered', measured: snapshot, floor: emptyWeek },
    await frames('a frame while that week scrolls', () =>
      page.locator('.cal-week').evaluate(scrollDownAndUp),
    ),
    await frames('a frame while an event is dragged over it', async () => {
      await grab(page, moved)
      await sweep(page, '.cal-guide:not([hidden])', 8)
    }),
    await frames('a frame while an event is resized in it', async () => {
      await grab(page, moved.locator('.cal-handle'))
      await sweep(page, '.cal-ev.is-long', 0)
    }),
  ]
}

/** The size of the task layer's data for the window after three years. All 17,400 tasks would be 25 MB. */
export async function benchTaskLayer(): Promise<BenchRow[]> {
  using folder = tempFolder()
  await livedInProfile(folder.path)
  await using app = await startApp({ userData: folder.path })
  const page = await app.window()
  await page.locator('.card .check').first().waitFor()
  const task = { title: '옮길 작업', dueDate: monday }
  await page.evaluate(
    async task => orvanel.items.setTime((await orvanel.items.create(task)).id, '09:00', null),
    task,
  )

  const opening = await countBytes(app, async () => {
    await button(page, '캘린더').click()
    await block(page, task.title).waitFor()
  })
  const moving = await countBytes(app, async () => {
    await dragTo(page, block(page, task.title), monday, '10:03')
    await page.locator(`.cal-ev[aria-label^="${task.title}, ${monday} 10:00"]`).waitFor()
  })
  return [
    { name: 'opening the calendar after three years', maxBytes: 2000 * KB, ...opening },
    { name: 'moving a task in it', maxBytes: 150 * KB, ...moving },
  ]
}

/** One event begins every twenty minutes of each day and lasts up to an hour, so that most of them overlap. */
function crowdedEvent(at: number) {
  const start = Date.parse(`${addDays(monday, at % 7)}T00:00:00Z`) + Math.floor(at / 7) * 20 * 60_000
  const length = at >= EVENTS - 21 ? 15 : 30 + (at % 3) * 15
  const edge = (ms: number) => ({ dateTime: new Date(ms).toISOString().slice(0, 19), timeZone: deviceZone() })
  return { summary: `회의 ${at}`, start: edge(start), end: edge(start + length * 60_000) }
}

/** The fastest round is the least disturbed one. */
async function fastest(measure: () => Promise<number>): Promise<number> {
  const times: number[] = []
  while (times.length < ROUNDS) times.push(await measure())
  return Math.min(...times)
}

/** Set in the main process. */
declare const answerAgain: () => void

/**
 * The time from the click on the calendar to the end of the first frame with that many blocks, while no
 * request is answered.
 */
async function timeSnapshot(app: App, page: Page, blocks: number): Promise<number> {
  await button(page, '노트').click()
  await untilQuiet(app)
  await app.run(({ ipcMain }) => {
    const { answer } = ipcMain
    const { promise: released, resolve } = Promise.withResolvers<void>()
    ipcMain.answer = (...request) => released.then(() => answer.apply(ipcMain, request))
    Object.assign(globalThis, {
      answerAgain: () => {
        ipcMain.answer = answer
        resolve()
      },
    })
  })
  const time = await button(page, '캘린더').evaluate(async (entry: HTMLElement, blocks) => {
    const started = performance.now()
    entry.click()
    do {
      await new Promise(requestAnimationFrame)
      if (performance.now() - started > 10_000) throw new Error('The snapshot was not shown.')
    } while (!document.querySelector('.cal-week') || document.querySelectorAll('.cal-ev').length < blocks)
    await new Promise(painted => setTimeout(painted))
    return performance.now() - started
  }, blocks)
  await app.run(() => answerAgain())
  await page.locator('.cal-week[aria-busy=false]').waitFor()
  return time
}

/** Set in the page. */
declare const frameTimes: number[]

async function worstFrame(page: Page, during: () => Promise<void>): Promise<number> {
  await page.evaluate(() => {
    const times: number[] = []
    Object.assign(window, { frameTimes: times })
    const note = (last: number) =>
      requestAnimationFrame(now => {
        times.push(now - last)
        if (frameTimes === times) note(now)
      })
    requestAnimationFrame(note)
  })
  await during()
  return worst(await page.evaluate(() => frameTimes))
}

async function scrollDownAndUp(grid: HTMLElement): Promise<void> {
  const from = grid.scrollTop
  for (let frame = 0; frame <= 90; frame++) {
    grid.scrollTop = from + 400 * Math.sin((frame / 45) * Math.PI)
    await new Promise(requestAnimationFrame)
  }
}

/** Moves the pressed pointer by a quarter of an hour in each frame, checks that the drag is visible, and cancels it. */
async function sweep(page: Page, shown: string, sideways: number): Promise<void> {
  for (let step = 0; step < 80; step++) await page.mouse.move(400 + step * sideways, 400 + (step % 16) * 15)
  await page.locator(shown).waitFor()
  await page.keyboard.press('Escape')
  await page.mouse.up()
}
