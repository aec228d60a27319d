// The only story without shortcuts: it begins with `npm start`, and never calls the app's API or its cloud.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type Locator, type Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { findChromium } from '#local/desktop/chromium.ts'
import { HANG_MS } from '#local/desktop/launch.ts'
import { button } from './support/items-page.ts'
import { freeCloudPort, npmStart, type StartOptions, type Terminal } from './support/npm-start.ts'
import { drawPicture } from './support/picture-files.ts'
import { folderForTest } from './support/test-folder.ts'

const VESK = '봄호 편집'
const PLANNED = '여는 글 쓰기'
const SUGGESTED = '인쇄소에 전화하기'
const NOTE = '표지는 파란색으로 정했다.'
const PICTURE = '표지.png'
const LOG = '여는 글 절반'

// On macOS and Windows `npm start` runs Electron, whose windows a story can't control.
test.runIf(process.platform === 'linux')(
  'a day that begins with npm start is there after a restart, and on a second device',
  async () => {
    const folder = folderForTest()
    const place = {
      cloudData: join(folder, 'cloud'),
      cloudPort: await freeCloudPort(),
      timeZone: zoneAtNoon(),
    }
    const desk = { ...place, userData: join(folder, 'desk') }
    const laptop = { ...place, userData: join(folder, 'laptop') }
    await using browser = await chromium.launch({ executablePath: findChromium() })
    const tab = await browser.newPage()
    tab.setDefaultTimeout(HANG_MS)

    await duringRun(desk, async terminal => {
      const page = await signIn(terminal, tab)
      await makeVesk(page)
      await connectCalendar(page, terminal, tab)
      await planTask(page)
      await workSession(page)
      await dropPicture(page, folder)
      await takeSuggestion(page)
      await binAndRestore(page)
    })
    await duringRun(desk, async terminal => findEverything(await terminal.nextWindow()))
    await duringRun(laptop, async terminal => findEverything(await signIn(terminal, tab)))
  },
)

/** Runs the app from `npm start` to Ctrl+C. Errors that the app logs would be among the printed lines. */
async function duringRun(options: StartOptions, use: (terminal: Terminal) => Promise<void>) {
  await using terminal = npmStart(options)
  await use(terminal)
  await terminal.pressCtrlC()
  // On a busy machine, an upload's answer may be lost when the app reconnects. It's then sent again, which is harmless.
  const printed = terminal.printed().filter(line => !line.includes('sync upload already applied'))
  expect(printed).toEqual([
    `The local cloud runs at http://127.0.0.1:${options.cloudPort}. Its data is in ${options.cloudData}.`,
    'No display: Orvanel runs, but shows no windows. To see them: DISPLAY=:0 npm start',
    `Starting Orvanel. Its data is in ${options.userData}; Ctrl+C ends it.`,
  ])
}

async function signIn(terminal: Terminal, tab: Page): Promise<Page> {
  await button(await terminal.nextWindow(), 'Google로 계속').click()
  await tab.goto(await terminal.nextAddress())
  await tab.getByRole('button', { name: '김하늘' }).click()
  return terminal.nextWindow()
}

async function makeVesk(page: Page) {
  await page.getByRole('button', { name: '+ 새 베스크' }).click()
  await enter(page, VESK)
  await page.getByRole('heading', { name: VESK }).waitFor()
  await button(page, '+ 할 일 추가').click()
  await enter(page, PLANNED)
  await card(page, '할 일').getByText(PLANNED).waitFor()
  await page.keyboard.press('Escape')
}

async function connectCalendar(page: Page, terminal: Terminal, tab: Page) {
  async function allow() {
    await tab.goto(await terminal.nextAddress())
    await tab.getByRole('button', { name: '허용' }).click()
  }
  await button(page, 'Google Calendar 연결').click()
  const settings = page.getByRole('dialog', { name: '설정' })
  await settings.getByRole('button', { name: /Calendar 연결$/ }).click()
  // One consent for this device, and one for the server that takes over from it.
  await allow()
  await allow()
  await settings.getByText('같은 계정의 기기에서 기록한 작업을 서버가').waitFor()
  await settings.getByRole('heading', { name: 'Google Calendar 연결됨' }).waitFor()
  await settings.getByRole('button', { name: '닫기' }).click()

  await button(page, '캘린더').click()
  await button(page, 'Google 일정 연결').click()
  await allow()
  await entry(page, '치과').waitFor()
}

async function planTask(page: Page) {
  await button(page, '작업 배치').click()
  await page.locator('.cal-task', { hasText: PLANNED }).hover()
  await page.mouse.down()
  const slot = await middleOf(page.locator('.cal-day.is-today').getByRole('button', { name: /14:00/ }))
  await page.mouse.move(slot.x, slot.y - 10, { steps: 4 })
  await page.mouse.up()
  await plannedTask(page).waitFor()
}

async function workSession(page: Page) {
  await openVesk(page)
  await button(page, '시작').click()
  await page.getByLabel('시간을 기록할 작업').selectOption({ label: PLANNED })
  const clock = page.getByRole('timer', { name: '세션 경과 시간' })
  await clock.filter({ hasNotText: /^0:0[01]$/ }).waitFor()
  await button(page, '종료').click()
  await page.getByRole('textbox', { name: '세션 기록' }).click()
  await enter(page, LOG)
  await clock.waitFor({ state: 'detached' })
}

async function dropPicture(page: Page, folder: string) {
  const file = join(folder, PICTURE)
  writeFileSync(file, (await drawPicture(page, PICTURE, { width: 600, height: 400 })).buffer)
  const system = await page.context().newCDPSession(page)
  const drag = {
    ...(await middleOf(page.locator('.vesk-body'))),
    data: { items: [], files: [file], dragOperationsMask: 1 },
  }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await system.send('Input.dispatchDragEvent', { type, ...drag })
  }
  await picture(page).waitFor()
}

async function takeSuggestion(page: Page) {
  await button(page, '추가').click()
  await page.getByRole('menuitem', { name: '노트', exact: true }).click()
  await page.keyboard.insertText(`${NOTE}\n${SUGGESTED}`)
  await page.keyboard.press('ControlOrMeta+Enter')
  await button(page, NOTE).click()
  await button(page, '할 일 꺼내기').click()
  await button(page, 'AI로 후보 찾기').click()
  await page.getByRole('button', { name: /^동의하고/ }).click()
  await page.getByText('AI가 1개 구절을 제안했습니다').waitFor()
  await page.getByRole('checkbox', { name: '이 구절 추가' }).check()
  await button(page, '선택한 작업 1개 추가').click()
  await page.getByText('작업 1개를 추가했습니다').waitFor()
  await button(page, '닫기').click()
}

async function binAndRestore(page: Page) {
  await card(page, NOTE).hover()
  await button(page, `${NOTE} 배치 메뉴`).click()
  await page.getByRole('menuitem', { name: '휴지통으로' }).click()
  await card(page, NOTE).waitFor({ state: 'detached' })
  await button(page, `${PICTURE} 미리보기`).click()
  await button(page, '휴지통으로').click()
  await picture(page).waitFor({ state: 'detached' })

  await button(page, '휴지통').click()
  for (const name of [NOTE, PICTURE]) {
    const row = page.getByRole('listitem').filter({ hasText: name })
    await row.getByRole('button', { name: '복구' }).click()
    await row.waitFor({ state: 'detached' })
  }
}

async function findEverything(page: Page) {
  // Changes that weren't uploaded before quitting are uploaded once the device is connected again.
  await button(page, '설정').click()
  await page.getByText(/^동기화됨/).waitFor()
  await page.keyboard.press('Escape')

  await openVesk(page)
  for (const task of [PLANNED, SUGGESTED]) await card(page, '할 일').getByText(task).waitFor()
  await card(page, NOTE).getByText(SUGGESTED).waitFor()
  await expect.poll(() => picture(page).evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(600)
  // Today's plan is read from Google, so the task's event must have been written there.
  await page.locator('.side-region').getByText('14:00').waitFor()

  await button(page, '휴지통').click()
  await page.getByText('지운 것은 여기 30일 동안 남아요.').waitFor()

  await button(page, '캘린더').click()
  await entry(page, '치과').waitFor()
  await plannedTask(page).waitFor()
  await entry(page, VESK).click()
  await page.getByRole('region', { name: '기록', exact: true }).getByText(LOG).waitFor()
}

const card = (page: Page, text: string) => page.locator('.card', { hasText: text })
const picture = (page: Page) => button(page, `${PICTURE} 미리보기`).locator('img')
/** An event or a task in the calendar. The story fails if there are two with this title. */
const entry = (page: Page, title: string) => page.locator('.cal-ev', { hasText: title })
const plannedTask = (page: Page) =>
  entry(page, PLANNED).and(page.locator('.is-today > *')).and(page.getByTitle('14:00'))

async function openVesk(page: Page) {
  await button(page, '베스크').click()
  await page.locator('.side-region').getByRole('button', { name: VESK }).first().click()
  await page.getByRole('heading', { name: VESK }).waitFor()
}

async function enter(page: Page, text: string) {
  await page.keyboard.insertText(text)
  await page.keyboard.press('Enter')
}

/** A time zone in which it is noon now, so that the day doesn't end during the story. */
function zoneAtNoon(): string {
  const behind = new Date().getUTCHours() - 12
  return `Etc/GMT${behind < 0 ? '' : '+'}${behind}`
}

async function middleOf(element: Locator) {
  const { x, y, width, height } = (await element.boundingBox())!
  return { x: x + width / 2, y: y + height / 2 }
}
