import { expect, test } from 'vitest'
import { startSignedIn } from './support/signed-in.ts'
import { folderForTest } from './support/test-folder.ts'
import { setClock } from './support/time.ts'

test('after a flight that arrives on the day of its departure, a task for today is shown as today’s', async () => {
  await using app = await startSignedIn({ userData: folderForTest() })
  const page = await app.window()
  const browser = await app.context.newCDPSession(page)
  const arrive = async (timezoneId: string, time: string) => {
    await browser.send('Emulation.setTimezoneOverride', { timezoneId })
    await app.run((_, zone) => Object.assign(process.env, { TZ: zone }).TZ, timezoneId)
    await setClock(app, Date.parse(time))
    await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  }
  await page.getByRole('button', { name: '+ 새 베스크' }).waitFor()
  await arrive('Asia/Seoul', '2026-03-12T09:00:00+09:00')
  await page.evaluate(() => orvanel.workspaces.create('봄호 편집'))

  for (const place of ['봄호 편집', '작업']) {
    const task = (title: string) => page.getByRole('main').getByRole('listitem').filter({ hasText: title })
    const add = async (title: string) => {
      await page.getByRole('button', { name: /^\+ (할 일|작업) 추가$/ }).press('Enter')
      await page.keyboard.insertText(`${title} 오늘`)
      await page.keyboard.press('Enter')
      await task(title).waitFor()
      await page.keyboard.press('Escape')
    }
    await arrive('Asia/Seoul', '2026-03-12T09:00:00+09:00')
    await page.getByRole('button', { name: place, exact: true }).first().press('Enter')
    await add(`${place}: 교정`)
    await arrive('America/New_York', '2026-03-12T13:00:00-04:00')
    await add(`${place}: 인쇄`)
    for (const title of ['교정', '인쇄'])
      expect(await task(`${place}: ${title}`).innerText()).toContain('오늘')
  }
})
