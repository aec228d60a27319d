import type { Page } from 'playwright-core'
import type { Google } from '#local/google/google.ts'
import { seedGoogle } from '#local/google/seed.ts'
import { addDays, dateKey, mondayOf } from '#shared/dates/date-key.ts'
import { deviceZone } from '#shared/dates/wall-clock.ts'
import type { App } from '../support/app.ts'
import { consenting } from '../support/calendar.ts'
import { fillMagazine } from './magazine.ts'
import type { Picture } from './take.ts'

export const signedIn = true

const entry = (page: Page, title: string) => page.locator('.cal-ev', { hasText: title }).first()
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/** Adds overlapping events, and one that lasts past midnight. */
function crowd(google: Google): void {
  const me = google.account()
  const monday = mondayOf(dateKey(new Date()))
  const at = (day: number, time: string) => ({
    dateTime: `${addDays(monday, day)}T${time}:00`,
    timeZone: deviceZone(),
  })
  const events = [
    { summary: '편집 회의', start: at(0, '09:00'), end: at(0, '11:30') },
    { summary: '최은재 인터뷰', start: at(0, '10:00'), end: at(0, '11:00') },
    { summary: '은행', start: at(0, '10:30'), end: at(0, '12:00') },
    { summary: '인쇄소 방문과 종이 견본 고르기', start: at(3, '09:30'), end: at(3, '10:15') },
    { summary: '밤샘 인쇄 감리', start: at(2, '17:00'), end: at(3, '08:45') },
  ]
  for (const event of events) me.insert(me.email, event)
}

/** The main window at that width with nothing open, after pressing a key. */
async function pressed(app: App, key: string, width = 1280): Promise<Page> {
  const page = await app.window()
  await page.setViewportSize({ width, height: 800 })
  const cancel = page.locator('.cal-editor').getByRole('button', { name: /^(취소|닫기)$/ })
  if (await cancel.isVisible()) await cancel.click()
  await page.locator('.cal-editor').waitFor({ state: 'detached' })
  await page.locator('.cal-status').click({ position: { x: 24, y: 8 } })
  await page.keyboard.press('Escape')
  await page.keyboard.press(key)
  return page
}

export const pictures: Record<string, Picture> = {
  'calendar-unconnected': async app => {
    const page = await app.window()
    await button(page, '설정').waitFor()
    await fillMagazine(page)
    await button(page, '캘린더').click()
    await page.locator('.cal-ev').first().waitFor()
    return page
  },
  calendar: async (app, google) => {
    seedGoogle(google, new Date(), deviceZone())
    crowd(google)
    const page = await app.window()
    await button(page, '캘린더').click()
    await consenting(app, google, async () => {
      await button(page, 'Google 일정 연결').click()
      await entry(page, '치과').click()
    })
    await page.getByRole('heading', { name: '일정 상세' }).waitFor()
    return page
  },
  'calendar-invitation': async app => {
    const page = await pressed(app, 'w')
    await entry(page, '표지 시안 검토').click()
    await page.getByText('참석하시나요?').waitFor()
    return page
  },
  'calendar-series': async app => {
    const page = await pressed(app, 'w')
    await entry(page, '아침 산책').click()
    await page.getByLabel('적용 범위').selectOption('all')
    await page.locator('summary', { hasText: '매주' }).click()
    await page.getByLabel('반복 종료').selectOption('until')
    return page
  },
  'calendar-month': app => pressed(app, 'm'),
  'calendar-day': async app => {
    const page = await pressed(app, 'd')
    await button(page, '작업 배치').click()
    await page.locator('.cal-task').nth(1).hover()
    await page.mouse.down()
    await page.mouse.move(700, 560, { steps: 5 })
    return page
  },
  'calendar-search': async app => {
    await (await app.window()).keyboard.press('Escape')
    await (await app.window()).mouse.up()
    const page = await pressed(app, '/')
    await page.getByRole('searchbox').fill('표지')
    await button(page, '검색 기간').click()
    await page.getByText(/검색 결과 \d+개/).waitFor()
    await page.getByText('Google 계정 1개').click()
    return page
  },
  'calendar-narrow-week': app => pressed(app, 'w', 560),
  'calendar-narrow-month': app => pressed(app, 'm', 560),
  'calendar-narrow-editor': async app => {
    const page = await pressed(app, 'n', 560)
    await page.getByRole('heading', { name: '새 일정' }).waitFor()
    return page
  },
  'calendar-offline': async (app, google) => {
    const page = await pressed(app, 'w', 1000)
    google.offline = true
    await button(page, '일정 새로고침').click()
    await page.getByText('마지막으로 확인한 일정').waitFor()
    return page
  },
}
