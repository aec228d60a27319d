import type { Page } from 'playwright-core'
import { consenting } from '../support/calendar.ts'
import { fillMagazine } from './magazine.ts'
import type { Picture } from './take.ts'

export const signedIn = true

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const CONNECT = '모든 기기에서 Calendar 연결'

export const pictures: Record<string, Picture> = {
  'calendar-refused': async (app, google) => {
    const page = await app.window()
    await page.setViewportSize({ width: 1280, height: 800 })
    await fillMagazine(await app.window('capture'))
    await button(page, 'Google Calendar 연결').click()
    const connect = () =>
      button(page, CONNECT)
        .click()
        .then(() => page.getByRole('alert').waitFor())
    await consenting(app, google, connect, { untick: ['calendar.app.created'] })
    return page
  },
  'calendar-connected': async (app, google) => {
    const page = await app.window()
    const connect = () =>
      button(page, CONNECT)
        .click()
        .then(() => page.getByText('연결됨').waitFor())
    await consenting(app, google, connect)
    await page.getByRole('button', { name: /14:00–14:30/ }).waitFor()
    return page
  },
  'plan-form': async app => {
    const page = await app.window()
    await page.keyboard.press('Escape')
    await button(page, '베스크 설정').click()
    await button(page, '계획 없음').click()
    await button(page, '+ 계획').click()
    for (const day of '월화수목금토일') await button(page, day).click()
    await page.getByLabel('계획 종료 시간').fill('11:30')
    await page.keyboard.press('Enter')
    await button(page, '+ 계획').click()
    for (const day of '화목') await button(page, day).click()
    return page
  },
}
