import { expect, test } from 'vitest'
import { startWithCalendar } from '../support/account.ts'
import { button } from '../support/items-page.ts'

test('a session that ends beside the calendar appears there; its record is edited, moved to the trash and restored from its event', async () => {
  await using calendar = await startWithCalendar('device')
  const { app, me } = calendar
  const page = await app.window()
  const elsewhere = await app.window('capture')
  await page.evaluate(() => orvanel.workspaces.create('논문'))
  await button(page, '논문').click()
  await button(page, '시작').click()
  await page.getByRole('timer').waitFor()
  await page.keyboard.press('Meta+\\')
  await button(page, '캘린더').click()
  const id = await page.evaluate(async () => (await orvanel.sessions.active())!.id)
  await button(page, '종료').click()
  await page.getByRole('textbox', { name: '세션 기록' }).fill('서론')
  await page.keyboard.press('Enter')
  const event = page.locator('.cal-week').getByRole('button', { name: /논문/ }).first()
  // Before the page reads everything again, as it does each minute.
  await event.waitFor({ timeout: 30_000 })
  const logs = () => me.events(me.calendarNamed('오르바넬')?.id ?? me.email).map(event => event.description)
  expect(logs()).toEqual(['서론'])

  await event.click()
  const record = page.getByRole('region', { name: '기록', exact: true })
  await record.getByText('서론').waitFor()
  await elsewhere.evaluate(id => orvanel.sessions.editLog(id, '본론', '서론'), id)
  await record.getByText('본론').waitFor()

  // Escape and Enter affect only the log's field, not the event's form around it.
  const edit = record.getByRole('button', { name: '기록 수정' })
  await edit.click()
  await record.getByRole('textbox').press('Escape')
  await edit.click()
  await record.getByRole('textbox').fill('결론')
  // The log stays until it is saved, whatever would close the event.
  for (const name of ['다음 주', '일정 검색', '닫기']) {
    await button(page, name).click()
    await record.getByText('고치던 세션 기록이 있습니다').waitFor()
    expect(await record.getByRole('textbox').inputValue()).toBe('결론')
    await record.getByRole('textbox').press('End')
  }
  await record.getByRole('textbox').press('Enter')
  await record.getByText('결론').waitFor()
  await expect.poll(logs).toEqual(['결론'])

  // Stops the clock, so that Undo doesn't disappear too early on a busy machine.
  await page.clock.install()
  await page.clock.pauseAt(Date.now() + 120_000)
  await record.getByRole('button', { name: '삭제' }).click()
  await event.waitFor({ state: 'detached' })
  await button(page, '되돌리기').click()
  await page.clock.resume()
  const stored = () => page.evaluate(id => orvanel.sessions.get(id), id)
  await expect.poll(stored).toMatchObject({ status: 'completed', log: '결론' })
})
