import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { dateKey } from '#shared/dates/date-key.ts'
import { daysAgo, openActivityPanel, recordPast } from './support/activity.ts'
import type { App } from './support/app.ts'
import { connectExtension } from './support/extension.ts'
import { focused } from './support/keyboard.ts'
import { startSignedIn } from './support/signed-in.ts'
import { folderForTest } from './support/test-folder.ts'

const press = (within: Locator, name: string) => within.getByRole('button', { name, exact: true }).click()
const titles = (panel: Locator) => panel.locator('li > b').allTextContents()
const day = (days: number) => dateKey(new Date(daysAgo(days, 12)))

const stored = (page: Page) =>
  page.evaluate(async () => {
    const entries = await orvanel.activity.list({ from: 0, to: Date.now() + 1 })
    return entries.map(({ title }) => title)
  })

const startSession = (page: Page) =>
  page.evaluate(async () => {
    const { id } = await orvanel.workspaces.create('봄호 편집')
    return (await orvanel.sessions.start(id)).session.id
  })

const bringToFront = (app: App, appName: string, title: string, url: string | null = null) =>
  app.run(
    ({ desktop }, front) => {
      desktop.front = front
    },
    { appId: `com.example.${appName}`, appName, title, url, browser: appName === 'browser' },
  )

test('a user allows recording, works, sees the intervals, and deletes an hour', async () => {
  await using app = await startSignedIn({ userData: folderForTest() })
  const page = await app.window()
  const panel = await openActivityPanel(page)
  const status = (text: string) => panel.getByRole('status').filter({ hasText: text }).waitFor()
  await status('꺼짐')
  await panel.getByLabel('세션 중 활동 기록').click()
  await status('세션 대기 중')
  await press(panel, '창·문서 접근 권한 확인')
  await status('손쉬운 사용')
  await press(panel, '본문과 선택한 부분 발췌 허용')
  await panel.getByLabel('TextEdit의 본문과').click()
  const settings = () => page.evaluate(async () => (await orvanel.activity.state()).settings)
  await expect.poll(settings).toMatchObject({ enabled: true, contentApps: ['com.apple.textedit'] })

  await bringToFront(app, 'writer', '여는 글', 'https://example.com/여는-글')
  const sessionId = await startSession(page)
  await status('수집 중')
  await expect.poll(() => titles(panel)).toContain('여는 글')
  await bringToFront(app, 'sheets', '견적서')
  await expect.poll(() => titles(panel)).toContain('견적서')
  const writing = panel.getByRole('listitem').filter({ hasText: 'example.com/여는-글' }).first()
  await expect.poll(() => writing.textContent()).toContain('봄호 편집 · ')
  await press(writing, '원본 열기')
  await expect
    .poll(() => app.run(({ desktop }) => desktop.opened))
    .toContain(encodeURI('https://example.com/여는-글'))

  // Disabling the recording also ends a pause.
  await press(panel, '수집 일시 중지')
  await status('일시 중지됨')
  await page.evaluate(id => orvanel.sessions.stop(id, ''), sessionId)
  await panel.getByLabel('세션 중 활동 기록').click()
  await status('꺼짐')
  expect(await settings()).toMatchObject({ paused: false })
  const today = await stored(page)

  // One hour of this interval is on the chosen day.
  recordPast(app, [{ title: '밤샘 교정', startedAt: daysAgo(3, 23, 30), endedAt: daysAgo(2, 1) }])
  await panel.getByLabel('시작일').fill(day(2))
  await panel.getByLabel('종료일').fill(day(2))
  await page.keyboard.press('Enter')
  await panel.getByText('관찰 시간 60분 0초 · 최근 1개 구간').waitFor()
  await press(panel, '선택한 기간 삭제')
  await press(panel, '삭제')
  await panel.getByText('이 기간에 저장된 활동이 없습니다.').waitFor()
  await expect.poll(() => focused(page)).toBe('선택한 기간 삭제')

  await panel.getByLabel('시작일').fill(day(3))
  await page.keyboard.press('Enter')
  await panel.getByText('관찰 시간 30분 0초 · 최근 1개 구간').waitFor()
  await expect.poll(() => stored(page)).toEqual([...today, '밤샘 교정'])
})

test('an incomplete range deletes nothing, and a late answer doesn’t bring deleted intervals back', async () => {
  await using app = await startSignedIn({ userData: folderForTest(), os: 'windows' })
  const page = await app.window()
  const panel = await openActivityPanel(page)
  await panel.getByText('꺼짐').waitFor()
  await expect.poll(() => panel.getByRole('button', { name: '창·문서 접근 권한 확인' }).count()).toBe(0)
  const excerpts = [{ body: '하나' }, { status: 'permission' as const }, { body: '둘' }, { body: '셋' }]
  recordPast(app, [{ title: '어제', startedAt: daysAgo(1, 9), endedAt: daysAgo(1, 10), excerpts }])
  await panel.getByLabel('시작일').fill(day(1))
  await page.keyboard.press('Enter')
  await expect.poll(() => titles(panel)).toEqual(['어제'])

  // The day is still being typed when the user presses the button.
  const [, month, date] = day(1).split('-')
  const deletion = (await panel.getByRole('button', { name: '선택한 기간 삭제' }).boundingBox())!
  const typeAndDelete = async (text: string) => {
    await panel.getByLabel('시작일').fill(text)
    await page.mouse.click(deletion.x + 20, deletion.y + 10, { delay: 60 })
  }
  await typeAndDelete('어제쯤')
  await panel.getByText('날짜를 읽을 수 없어요').waitFor()
  expect(await panel.getByRole('button', { name: '삭제', exact: true }).count()).toBe(0)
  await panel.getByLabel('시작일').fill('')
  await page.keyboard.press('Enter')
  await expect.poll(() => panel.getByRole('button', { name: '선택한 기간 삭제' }).isDisabled()).toBe(true)
  await typeAndDelete(`${month}/${date}`)
  await press(panel, '취소')
  await expect.poll(() => titles(panel)).toEqual(['어제'])

  // An excerpt is compared only with a captured one immediately before it.
  await press(panel, '발췌 보기')
  await panel.getByText('본문 접근이 허용되지 않았습니다.').waitFor()
  const changed = panel.locator('li section', { hasText: '이전 관찰과 다릅니다' })
  await expect.poll(() => changed.locator('pre').allTextContents()).toEqual(['셋'])

  await press(panel, '선택한 기간 삭제')
  await panel.getByLabel('종료일').press('Backspace')
  await page.keyboard.press('Enter')
  await panel.getByText('관찰 시간 0분 0초 · 최근 0개 구간').waitFor()
  await expect.poll(() => panel.getByRole('button', { name: '삭제', exact: true }).isDisabled()).toBe(true)
  await press(panel, '취소')
  await expect.poll(() => stored(page)).toEqual(['어제'])

  // The next list is read before the deletion, and arrives after it.
  await app.run(({ ipcMain }) => {
    const answer = ipcMain.answer
    ipcMain.answer = async (...request) => {
      const result = await answer.apply(ipcMain, request)
      if (request[0] !== 'activity:list') return result
      ipcMain.answer = answer
      await new Promise(release => ipcMain.once('release', release))
      return result
    }
  })
  await panel.getByLabel('종료일').fill(day(0))
  await page.keyboard.press('Enter')
  await expect.poll(() => app.run(({ ipcMain }) => ipcMain.listenerCount('release'))).toBe(1)
  await press(panel, '활동 기록 전체 삭제')
  await press(panel, '삭제')
  await panel.getByRole('alert').waitFor({ state: 'detached' })
  await app.run(({ ipcMain }) => ipcMain.emit('release'))
  await expect.poll(() => stored(page)).toEqual([])
  await page.evaluate(() => new Promise(drawn => requestAnimationFrame(() => requestAnimationFrame(drawn))))
  await expect.poll(() => titles(panel)).toEqual([])
})

test('a browser is paired by the code, and its text is stored only from a permitted site', async () => {
  await using app = await startSignedIn({ userData: folderForTest() })
  const page = await app.window()
  const panel = await openActivityPanel(page)
  await panel.getByLabel('세션 중 활동 기록').click()

  await press(panel, '제외 목록')
  await panel.getByLabel('사이트 · 하위 도메인 포함').fill('https://bank.example')
  await press(panel, '제외 목록 저장')
  await panel.getByRole('alert').waitFor()
  await panel.getByLabel('사이트 · 하위 도메인 포함').fill(' Bank.example\n\nbank.example')
  await press(panel, '제외 목록 저장')
  const settings = () => page.evaluate(async () => (await orvanel.activity.state()).settings)
  await expect.poll(settings).toMatchObject({ enabled: true, excludedSites: ['bank.example'] })

  await press(panel, '브라우저 연결')
  await press(panel, '연결 코드 만들기')
  const code = await panel.getByLabel('일회용 코드').inputValue()
  await expect
    .poll(() => panel.getByLabel('사이트 · 하위 도메인 포함').inputValue())
    .toBe(' Bank.example\n\nbank.example')
  await expect.poll(() => panel.getByRole('alert').count()).toBe(0)

  const { port } = await page.evaluate(() => orvanel.browser.status())
  const tab = { title: '봄호 차례', url: 'https://docs.example.com/spring', text: '다시 피는 것들' }
  using extension = await connectExtension(port!, tab)
  await bringToFront(app, 'browser', '창 제목')
  expect(await extension.pair('not the code')).toBe(false)
  expect(await extension.pair(code)).toBe(true)
  expect(await extension.pair(code)).toBe(false)
  await panel.getByText('연결된 프로필 1개.').waitFor()

  await startSession(page)
  const entries = panel.getByRole('listitem').filter({ hasText: '봄호 차례' })
  await press(entries.last(), '발췌 보기')
  await panel.getByText('저장된 발췌가 없습니다.').waitFor()

  await press(panel, '본문과 선택한 부분 발췌 허용')
  await panel.getByLabel('본문 수집을 허용할 사이트').fill('https://docs.example.com')
  await press(panel, '허용 사이트 저장')
  await expect.poll(settings).toMatchObject({ contentOrigins: ['https://docs.example.com'] })
  // The text belongs to a new entry, and on a busy machine there may be more.
  const rowWithText = () =>
    page.evaluate(async () => {
      const all = await orvanel.activity.list({ from: 0, to: Date.now() + 1 })
      const excerpts = await Promise.all(all.map(({ id }) => orvanel.activity.content(id)))
      return excerpts.findIndex(({ length }) => length > 0)
    })
  await expect.poll(rowWithText).not.toBe(-1)
  await press(panel, '수집 일시 중지')
  await panel.getByText('일시 중지됨').waitFor()
  await press(panel.getByRole('listitem').nth(await rowWithText()), '발췌 보기')
  await panel.getByText('다시 피는 것들').waitFor()
  await expect.poll(() => panel.getByRole('button', { name: '발췌 숨기기' }).count()).toBe(1)

  await press(panel, '브라우저 연결 해제')
  await panel.getByText('연결된 프로필 0개.').waitFor()
  await expect.poll(() => panel.getByLabel('일회용 코드').count()).toBe(0)
})
