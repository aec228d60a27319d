import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { BodySamples } from '#shared/body/samples.ts'
import { ME, startAccount } from '../support/account.ts'

const APPLY = '/rest/v1/rpc/orvanel_apply'

const body = (page: Page) => page.getByRole('textbox', { name: '본문' })

test('text that two windows and another device write into one task is stored, in a conflict, or still on screen', async () => {
  await using account = await startAccount()
  const { cloud } = account
  const desk = await account.device()
  const laptop = await account.device()
  const id = await desk.page.evaluate(async () => {
    const { id } = await orvanel.items.create({ title: '여는 글', body: '첫 줄\n둘째 줄\n셋째 줄' })
    await orvanel.floating.open({ kind: 'item', itemId: id })
    return id
  })
  for (const { page } of [desk, laptop]) {
    await page.getByRole('button', { name: '작업', exact: true }).click()
    await page.getByRole('button', { name: '여는 글', exact: true }).click()
  }
  const windows = [desk.page, await desk.app.window('floating'), laptop.page]
  for (const window of windows) await body(window).waitFor()

  const random = new BodySamples(7)
  const words: string[] = []
  for (let step = 0; step < 20; step++) {
    const window = random.pick(windows)
    const word = `말${step}.`
    words.push(word)
    // Puts the caret at the end of a line, as a user would.
    await window.evaluate(line => {
      const lines = document.querySelectorAll('.body-text > p')
      document.querySelector<HTMLElement>('.body-text')!.focus()
      getSelection()!.selectAllChildren(lines[line % lines.length]!)
      getSelection()!.collapseToEnd()
    }, random.below(3))
    await window.waitForTimeout(20)
    await window.keyboard.insertText(word)
    if (random.below(6) === 0) void cloud.faults.refuse(APPLY, 503)
    if (random.below(6) === 0) void cloud.faults.dropAnswer(APPLY)
    if (random.below(4) === 0) void cloud.faults.delay(APPLY, 300)
    await window.waitForTimeout(random.below(700))
  }

  const missing = async () => {
    const screens = await Promise.all(windows.map(window => window.locator('.item-detail').innerText()))
    const item = await desk.page.evaluate(id => orvanel.items.get(id), id)
    const text = [
      item!.body,
      ...cloud.rows(ME, 'conflicts').map(row => JSON.stringify(row)),
      ...screens,
    ].join()
    return words.filter(word => !text.includes(word))
  }
  const uploaded = () => Promise.all([desk.uploaded(), laptop.uploaded()])
  await uploaded()
  await expect.poll(missing).toEqual([])

  // Once the user has chosen a version in every window, all show the same. A later change asks again.
  const textsOnceChosen = async () => {
    await uploaded()
    for (const window of windows) {
      const theirs = window.getByRole('button', { name: '이걸로' })
      await window.bringToFront()
      if (await theirs.isVisible()) await theirs.click()
    }
    return new Set(await Promise.all(windows.map(window => body(window).innerText()))).size
  }
  await expect.poll(textsOnceChosen).toBe(1)
})
