import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { OrvanelApi } from '#window-api/api.ts'
import { startApp } from '../tests/app.ts'
import { rememberAccount } from '../tests/signed-in.ts'
import { worst } from './key-press.ts'
import type { BenchRow } from './row.ts'
import { bareFloor, scrollThrough } from './task-list.ts'

declare const orvanel: OrvanelApi

const CARDS = 300

/**
 * A board of 300 cards in the real window: from the click on its vesk to the first cards on the screen, and from one
 * frame to the next while it scrolls and while a card is dragged across it. The floors are a board of four cards, and a
 * page of bare lines.
 */
export async function benchBoard(): Promise<BenchRow[]> {
  const userData = mkdtempSync(join(tmpdir(), 'orvanel-bench-'))
  rememberAccount(userData)
  try {
    await using app = await startApp({ userData })
    const page = await app.window()
    await page.evaluate(furnish, CARDS)
    const measured = {
      small: { opening: Infinity, dragging: 0 },
      large: { opening: Infinity, dragging: 0 },
    }
    // The fastest is the least disturbed.
    for (const name of ['small', 'large', 'small', 'large', 'small', 'large'] as const) {
      measured[name].opening = Math.min(measured[name].opening, await open(page, name))
    }
    const scrolling = await scrollThrough(page, '.vesk-body')
    await page.locator('.vesk-body').evaluate(body => body.scrollTo(0, 0))
    measured.large.dragging = await drag(page)
    await open(page, 'small')
    measured.small.dragging = await drag(page)

    const { small, large } = measured
    const floor = await bareFloor()
    return [
      { name: 'opening a board of 300 cards', milliseconds: large.opening, floor: small.opening },
      { name: 'a frame while 300 cards scroll', milliseconds: scrolling, floor: floor.scrolling },
      {
        name: 'a frame while a card is dragged over them',
        milliseconds: large.dragging,
        floor: small.dragging,
      },
    ]
  } finally {
    rmSync(userData, { recursive: true, force: true, maxRetries: 20 })
  }
}

/** A large vesk of sections with five tasks each and four times as many notes, and a small one. */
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

async function open(page: Page, vesk: 'small' | 'large'): Promise<number> {
  await page.getByRole('button', { name: 'other', exact: true }).click()
  await page.getByRole('heading', { name: 'other' }).waitFor()
  await page.evaluate(() => {
    document.querySelector('.room')!.id = 'left'
    const opened = new Promise<number>(done => {
      const look = (click: MouseEvent) => {
        const shown = document.querySelector('.room:not(#left) .card')
        if (shown) requestAnimationFrame(() => setTimeout(() => done(performance.now() - click.timeStamp)))
        else requestAnimationFrame(() => look(click))
      }
      addEventListener('click', look, { once: true, capture: true })
    })
    Object.assign(window, { opened })
  })
  await page.getByRole('button', { name: vesk, exact: true }).click()
  const time = await page.evaluate(() => Reflect.get(window, 'opened') as Promise<number>)
  // The cards further down follow.
  await page.waitForTimeout(2000)
  return time
}

async function drag(page: Page): Promise<number> {
  const card = page.locator('.card').nth(1)
  await card.hover()
  await card.locator('[data-control=grip]').hover()
  await page.mouse.down()
  await page.mouse.move(420, 300)
  await page.evaluate(() => {
    const times: number[] = []
    let last = performance.now()
    const frame = (now: number) => {
      times.push(now - last)
      last = now
      requestAnimationFrame(frame)
    }
    requestAnimationFrame(frame)
    Object.assign(window, { times })
  })
  for (let step = 0; step < 80; step++) await page.mouse.move(300 + step * 10, 200 + (step % 10) * 50)
  const times = await page.evaluate(() => Reflect.get(window, 'times') as number[])
  await page.keyboard.press('Escape')
  await page.mouse.up()
  return worst(times.slice(1))
}
