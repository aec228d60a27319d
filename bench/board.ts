import type { Page } from 'playwright-core'
import { type App, startApp } from '#tests/support/app.ts'
import { rememberAccount } from '#tests/support/signed-in.ts'
import { tempFolder } from '#tests/support/temp-folder.ts'
import { worst } from './key-press.ts'
import type { BenchRow } from './row.ts'
import { bareFloor, scrollThrough } from './task-list.ts'

const CARDS = 300

/**
 * A board of 300 cards in the real window. Measures the time from the click on its vesk to the first visible
 * cards, when the window shows it for the first time and when it doesn't; the longest frame while the other
 * cards are added, while it scrolls and while a card is dragged; and the time from the drop to the new order.
 * The floors are a board of four cards, and a page with plain lines.
 */
export async function benchBoard(): Promise<BenchRow[]> {
  const runs = await measureBoth()

  // The fastest run is the least disturbed one.
  const least = (vesk: Vesk, figure: keyof Figures) => Math.min(...runs[vesk].map(run => run[figure]))
  const row = (name: string, figure: keyof Figures, budget?: 'frame', floor = least('small', figure)) => ({
    name,
    measured: least('large', figure),
    floor,
    budget,
  })
  const frame = (await bareFloor()).scrolling
  return [
    row('the first cards of 300, never shown before', 'first'),
    row('the first cards of 300, shown before', 'again'),
    row('a frame while the others follow', 'following', 'frame', frame),
    row('a frame while 300 cards scroll', 'scrolling', 'frame', frame),
    row('a frame while a card is dragged over them', 'dragging', 'frame', frame),
    row('from its drop to the new order', 'dropping'),
  ]
}

type Vesk = 'small' | 'large'
type Figures = Awaited<ReturnType<typeof measure>>

/** Set in the page by `watch`. */
declare const watched: { time: Promise<number>; frames: number[] }

async function measureBoth() {
  using folder = tempFolder()
  rememberAccount(folder.path)
  await using app = await startApp({ userData: folder.path })
  await (await app.window()).evaluate(furnish, CARDS)
  const runs: Record<Vesk, Figures[]> = { small: [], large: [] }
  for (let round = 0; round < 3; round++) {
    for (const vesk of ['small', 'large'] as const) runs[vesk].push(await measure(app, vesk))
  }
  return runs
}

async function measure(app: App, vesk: Vesk) {
  const cards = vesk === 'large' ? CARDS : 4
  // A window caches the boards that it has shown.
  await enterOther(await app.window())
  await app.restart()
  const page = await app.window()
  await (await app.window('capture')).getByRole('textbox').waitFor({ state: 'attached' })
  const first = await open(page, vesk, cards)
  const again = await open(page, vesk, cards)
  const scrolling = await scrollThrough(page, '.vesk-body')
  await page.locator('.vesk-body').evaluate(body => body.scrollTo(0, 0))
  return { first: first.time, again: again.time, following: first.frame, scrolling, ...(await drag(page)) }
}

/** Creates a large vesk with sections of five tasks each and four times as many notes, and a small one. */
async function furnish(cards: number): Promise<void> {
  const { items, workspaces } = orvanel
  for (const [name, count] of [
    ['other', 1],
    ['small', 4],
    ['large', cards],
  ] as const) {
    const { id: workspaceId } = await workspaces.create(name)
    for (let at = 1; at < count; at++) {
      if (at % 5 > 0) {
        const body = 'A note that takes a few lines on its card. '.repeat(1 + (at % 7))
        await items.create({ title: `Note ${at}`, kind: 'note', workspaceId, body })
        continue
      }
      const { id: sectionId } = await items.createSection(workspaceId, `Section ${at}`)
      for (let task = 0; task < 5; task++) {
        await items.create({ title: `Task ${task} of ${at}`, workspaceId, sectionId })
      }
    }
  }
}

async function enterOther(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'other', exact: true }).click()
  await page.getByRole('heading', { name: 'other' }).waitFor()
  await page.locator('.card').waitFor()
}

async function open(page: Page, vesk: Vesk, cards: number) {
  await enterOther(page)
  await page.evaluate(watch, 'click')
  await page.getByRole('button', { name: vesk, exact: true }).click()
  const time = await page.evaluate(() => watched.time.finally(() => watched.frames.splice(0)))
  await page.waitForFunction(cards => document.querySelectorAll('[data-card]').length === cards, cards)
  return { time, frame: worst(await page.evaluate(() => watched.frames)) }
}

async function drag(page: Page) {
  const card = page.locator('.card').nth(1)
  await card.hover()
  await card.locator('[data-control=grip]').hover()
  await page.mouse.down()
  await page.mouse.move(420, 300)
  await page.evaluate(watch, 'drop')
  for (let step = 0; step < 80; step++) await page.mouse.move(1100 - step * 10, 130 + (step % 10) * 20)
  const frames = await page.evaluate(() => watched.frames)
  await page.locator('.card.is-dragged').waitFor()
  // Above the first card.
  await page
    .locator('.card')
    .first()
    .hover({ position: { x: 40, y: 8 } })
  await page.locator('.card.is-target').hover({ position: { x: 44, y: 8 } })
  await page.mouse.up()
  return { dragging: worst(frames), dropping: await page.evaluate(() => watched.time) }
}

/**
 * Records every frame from now on, and the time from an event to the end of the first frame with a different
 * first card.
 */
function watch(event: string): void {
  const firstCard = () => document.querySelector('[data-card]')
  const before = firstCard()
  const time = new Promise<number>(done => {
    const look = (since: Event) =>
      requestAnimationFrame(() => {
        if ((firstCard() ?? before) === before) look(since)
        else setTimeout(() => done(performance.now() - since.timeStamp))
      })
    addEventListener(event, look, { once: true, capture: true })
  })
  const noted = { time, frames: [] as number[] }
  Object.assign(window, { watched: noted })
  const note = (last: number) =>
    requestAnimationFrame(now => {
      noted.frames.push(now - last)
      if (watched === noted) note(now)
    })
  requestAnimationFrame(note)
}
