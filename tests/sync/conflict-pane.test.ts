import { expect, test } from 'vitest'
import { startAccount } from '../support/account.ts'
import { secondClick } from '../support/double-click.ts'
import { button } from '../support/items-page.ts'
import { focused } from '../support/keyboard.ts'

test('two devices edit the same notes offline: the losing text can be read, and a deleted note restored', async () => {
  await using account = await startAccount()
  const { cloud } = account
  const desk = await account.device()
  const [opening, memo, list] = (await desk.page.evaluate(async () => {
    const ids = []
    for (const title of ['여는 글', '전시 메모', '필자 목록']) {
      ids.push((await orvanel.items.create({ title, kind: 'note', body: '첫 줄' })).id)
    }
    return ids
  })) as [string, string, string]
  await desk.uploaded()
  const laptop = await account.device()
  const write = ({ page }: typeof desk, id: string, text: string) =>
    page.evaluate(
      async ({ id, text }) => orvanel.items.setText(id, (await orvanel.items.get(id))!.title, text),
      { id, text },
    )

  cloud.faults.offline = true
  await write(desk, opening, '**사람** 이야기부터.\n화분은 뺀다.')
  await write(desk, list, '이도현')
  await desk.page.evaluate(id => orvanel.items.remove(id), memo)
  await write(laptop, opening, '화분 이야기부터.')
  await write(laptop, list, '서유나')
  await write(laptop, memo, '액자는 **스무 개**')
  // The desk goes online first.
  await laptop.app.quit()
  cloud.faults.offline = false
  await desk.uploaded()
  await laptop.app.start()

  const { page } = desk
  await button(page, '충돌 확인 3').click()
  const pane = page.getByRole('complementary', { name: '다른 기기와 겹친 편집' })
  const entry = (title: string) => pane.getByRole('article', { name: title })
  const sides = (title: string) => entry(title).locator('tbody td').allInnerTexts()
  await entry('전시 메모').waitFor()
  expect(await sides('여는 글')).toEqual(['사람 이야기부터.\n화분은 뺀다.', '화분 이야기부터.'])
  await expect.poll(() => entry('여는 글').innerText()).toMatch(/노트 · .* · 다른 기기가 올린 것/)
  expect(await sides('전시 메모')).toEqual(['액자는 스무 개', '첫 줄'])
  await expect
    .poll(() => entry('전시 메모').getByRole('button').allInnerTexts())
    .toEqual(['되살리기', '확인'])

  await entry('전시 메모').getByRole('button', { name: '되살리기' }).click()
  const body = page.getByRole('textbox', { name: '본문' })
  await expect.poll(() => body.locator('strong').innerText()).toBe('스무 개')
  const other = await laptop.app.window()
  const bodies = () => other.evaluate(async () => (await orvanel.items.list()).map(({ body }) => body))
  await expect.poll(bodies).toContain('액자는 **스무 개**')

  await button(page, '충돌 확인 2').click()
  await entry('여는 글').getByRole('button', { name: '열기' }).click()
  await body.getByText('화분 이야기부터.').waitFor()

  // A note that the other device deletes while the pane is open can be restored as well.
  await button(page, '충돌 확인 2').click()
  await entry('필자 목록').getByRole('button', { name: '열기' }).waitFor()
  await other.evaluate(id => orvanel.items.remove(id), list)
  await entry('필자 목록').getByRole('button', { name: '되살리기' }).waitFor()

  // If resolving a conflict fails, there is an error message, and the conflict stays.
  await desk.app.run(({ ipcMain }) => {
    const { answer } = ipcMain
    ipcMain.answer = async (...request) => {
      if (request[0] !== 'conflicts:resolve') return answer.apply(ipcMain, request)
      ipcMain.answer = answer
      throw new Error('저장 실패')
    }
  })
  await page.clock.install()
  await entry('여는 글').getByRole('button', { name: '확인' }).click()
  await pane.getByRole('alert').getByText('저장 실패').waitFor()

  // The second click of a double click is on the next conflict, and must not resolve it.
  const first = entry('여는 글').getByRole('button', { name: '확인' })
  const next = entry('필자 목록').getByRole('button', { name: '확인' })
  const place = (await first.boundingBox())!
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 1000)
  await first.click()
  await first.waitFor({ state: 'detached' })
  // Requests are handled in order: this one ends after those of the first click.
  await page.evaluate(() => orvanel.sync.status())
  // Nor does a click that follows so soon that it was aimed before the conflict had moved.
  await next.dispatchEvent('click', { detail: 1 })
  expect(await page.evaluate(() => orvanel.conflicts.list())).toHaveLength(1)
  await page.clock.resume()
  await expect.poll(() => focused(page)).toBe('「필자 목록」')
  // The conflicts differ in height, but both clicks have to be at one place.
  await next.evaluate((button, { x, y }) => {
    const now = button.getBoundingClientRect()
    button.style.translate = `${x - now.x}px ${y - now.y}px`
  }, place)
  await next.hover()
  await secondClick(page)
  await expect.poll(() => page.evaluate(() => orvanel.conflicts.list())).toHaveLength(1)

  await entry('필자 목록').getByRole('button', { name: '확인' }).press('Enter')
  await pane.getByText('겹친 편집이 없습니다.').waitFor()
  await expect.poll(() => other.evaluate(() => orvanel.conflicts.list())).toEqual([])
})
