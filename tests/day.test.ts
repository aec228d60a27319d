import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Cloud, startCloud } from '#local/cloud/cloud.ts'
import { localTime } from '#renderer/session/allocation.ts'
import { type App, startApp } from './support/app.ts'
import { signIn } from './support/sign-in.ts'
import { rememberSession } from './support/signed-in.ts'
import { folderForFile } from './support/test-folder.ts'
import { bells, menuBar, setClock } from './support/time.ts'

const folder = folderForFile()
const email = 'haneul@example.com'
let cloud: Cloud
beforeAll(async () => {
  cloud = await startCloud({ folder: join(folder, 'cloud') })
})
afterAll(async () => {
  await cloud.stop()
})

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const clock = (page: Page) => page.getByRole('timer', { name: '세션 경과 시간' })

/** A device on which the user signed in earlier. */
function device(name: string, email: string, os?: 'windows'): Promise<App> {
  const userData = join(folder, name)
  rememberSession(userData, cloud, email)
  return startApp({ userData, os, env: cloud.environment })
}

test('a working day: a vesk, its session across a crash and on a second device, and its record', async () => {
  await using app = await startApp({ userData: join(folder, 'desk'), env: cloud.environment })
  await signIn(app, cloud, email, '김하늘')
  let page = await app.window()

  await page.getByRole('button', { name: '+ 새 베스크' }).click()
  await page.keyboard.insertText('봄호 편집')
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: '봄호 편집' }).waitFor()
  await button(page, '베스크 설정').click()
  await button(page, '+ URL').click()
  await page.keyboard.insertText('https://www.example.com/layout')
  await page.keyboard.press('Enter')
  await button(page, 'example.com').waitFor()
  await app.run(({ desktop }) =>
    desktop.answers.push({ filePaths: ['/Applications/Notes.app'] }, { filePaths: ['/원고/차례.txt'] }),
  )
  await button(page, '+ 앱').click()
  await button(page, 'Notes').waitFor()
  await button(page, '+ 파일·폴더').click()
  await button(page, '차례.txt').waitFor()
  await button(page, '베스크 설정 닫기').click()
  const task = await page.evaluate(async () => {
    const [vesk] = await orvanel.workspaces.list()
    return orvanel.items.create({ title: '여는 글 쓰기', workspaceId: vesk!.id, kind: 'task' })
  })

  await button(page, '시작').click()
  await clock(page).waitFor()
  const opened = () => app.run(({ desktop }) => desktop.programs.filter(([command]) => command === 'open'))
  expect(await opened()).toEqual([
    ['open', 'https://www.example.com/layout'],
    ['open', '-b', 'com.example.notes'],
    ['open', '/원고/차례.txt'],
  ])
  const session = (await page.evaluate(() => orvanel.sessions.active()))!
  const picker = page.getByLabel('시간을 기록할 작업')
  await picker.selectOption({ label: '여는 글 쓰기' })
  await expect.poll(() => picker.inputValue()).toBe(task.id)

  await button(page, '종료').click()
  await page.getByRole('textbox', { name: '세션 기록' }).fill('여는 글 절반')
  const drafts = (window: Page) =>
    window.evaluate(async () => (await orvanel.drafts.list()).map(({ content }) => JSON.parse(content)))
  await expect.poll(() => drafts(page)).toEqual([{ sessionId: session.id, log: '여는 글 절반', edit: null }])
  await app.kill()
  await app.start()
  page = await app.window()
  await page.getByRole('region', { name: '세션 복구' }).waitFor()
  await expect.poll(() => drafts(page)).toMatchObject([{ log: '여는 글 절반' }])
  await button(page, '계속').click()

  await button(page, '리듬 · 뽀모도로 25/5').click()
  await page.getByRole('button', { name: /^리듬 · 작업 · 2\d:\d\d 남음$/ }).waitFor()
  await button(page, '타이머 플로팅').click()
  const floating = await app.window('floating')
  await button(floating, '다음').waitFor()
  // The device slept for three hours: the clock has advanced, but no timer has run.
  await setClock(app, Date.parse(session.startedAt) + 3 * 3_600_000 + 5000)
  for (const window of [page, floating]) {
    await expect.poll(() => clock(window).textContent()).toBe('3:00:05')
  }
  await expect.poll(() => menuBar(app)).toMatch(/^봄호 편집 3:00:05 · 작업 \+2:\d\d:\d\d$/)
  await page.getByRole('button', { name: /^리듬 · 작업 · 2:\d\d:\d\d 넘김$/ }).waitFor()
  await button(floating, '다음').click()
  await button(page, '리듬 · 쉼 · 5:00 남음').waitFor()
  await expect.poll(() => bells(app)).toEqual(['작업 25분 끝'])
  // The second device uses the real time again.
  await setClock(app, null)

  await using laptop = await device('laptop', email, 'windows')
  const other = await laptop.window()
  await button(other, '봄호 편집').click()
  const elsewhere = other.getByText('다른 기기에서 진행 중')
  await elsewhere.waitFor()
  await expect.poll(() => clock(other).count()).toBe(0)
  await expect(other.evaluate(id => orvanel.sessions.stop(id, ''), session.id)).rejects.toThrow(
    '다른 기기의 세션입니다',
  )
  await button(other, '베스크 설정').click()
  await button(other, '모두 열기').click()
  await other.getByRole('alert').getByText('2개를 열지 못했습니다').waitFor()
  expect(await laptop.run(({ desktop }) => desktop.opened)).toEqual(['https://www.example.com/layout'])

  await page.evaluate(id => orvanel.items.toggle(id), task.id)
  await button(page, '종료').click()
  await page.getByRole('region', { name: '세션 기록' }).getByRole('button', { name: '여는 글 쓰기' }).click()
  await page.keyboard.insertText(', 차례')
  await page.keyboard.press('Enter')
  await clock(page).waitFor({ state: 'detached' })
  await expect
    .poll(() => page.evaluate(id => orvanel.sessions.get(id), session.id))
    .toMatchObject({
      workspaceName: '봄호 편집',
      startedAt: session.startedAt,
      status: 'completed',
      log: '여는 글 쓰기, 차례',
      taskIntervals: [{ itemId: task.id, title: '여는 글 쓰기', stoppedAt: expect.any(String) }],
    })
  await elsewhere.waitFor({ state: 'detached' })
  await expect
    .poll(() => other.evaluate(id => orvanel.sessions.get(id), session.id))
    .toMatchObject({
      status: 'completed',
      log: '여는 글 쓰기, 차례',
    })
})

test('a group session counts for the chosen vesk, and its division can be corrected at the end', async () => {
  await using app = await device('group', 'group@example.com')
  const page = await app.window()
  await button(page, '+ 새 베스크').waitFor()
  // Created in another window, so that this one gets a change event.
  await (await app.window('capture')).evaluate(async () => {
    const group = await orvanel.groups.create('잡지 일')
    for (const name of ['봄호 편집', '인터뷰 정리']) {
      const { id } = await orvanel.workspaces.create(name)
      await orvanel.groups.assign(id, group.id)
    }
  })
  await button(page, '잡지 일').click()
  const members = page.getByRole('group', { name: '잡지 일 그룹' })
  await members.getByRole('button', { name: '시작' }).click()
  await clock(page).waitFor()
  await members.getByRole('button', { name: '봄호 편집', exact: true }).click()
  await button(page, '진행 중인 베스크로 돌아가기').click()
  const target = page.getByLabel('시간을 기록할 베스크')
  const chosen = () => target.evaluate((select: HTMLSelectElement) => select.selectedOptions[0]?.text)
  await expect.poll(chosen).toBe('봄호 편집')
  await members.getByRole('button', { name: /봄호 편집 기록 중/ }).waitFor()

  // The button reacts although a menu is open, since one types the log at once.
  await button(page, '리듬 목록').click()
  await page.getByText('리듬 관리…').waitFor()
  await button(page, '종료').click()
  await button(page, '시간 배분 수정').click()
  // The menu bar changes the division meanwhile: the correction no longer fits, and has to be started again.
  const [session, other] = await page.evaluate(async () => {
    const session = (await orvanel.sessions.active())!
    return [session, (await orvanel.workspaces.list())[1]!.id] as const
  })
  await (await app.window('capture')).evaluate(
    ([id, other]) => orvanel.sessions.allocate(id!, other!),
    [session.id, other],
  )
  const changed = page.getByRole('alert').filter({ hasText: '다른 창에서 배분이 바뀌었습니다' })
  await changed.waitFor()
  await expect.poll(() => page.getByLabel('구간 2 베스크').isDisabled()).toBe(true)
  await button(page, '수정 취소').click()
  await button(page, '시간 배분 수정').click()
  await page.getByLabel('구간 1 베스크').selectOption({ label: '봄호 편집' })
  await button(page, '앞 구간과 합치기').first().click()

  const begun = Date.parse(session.startedAt)
  await setClock(app, begun + 5 * 3_600_000)
  await expect.poll(() => clock(page).textContent()).toBe('5:00:00')
  const start = page.getByLabel('구간 2 시작')
  const typed = Math.floor(begun / 60_000) * 60_000 + 3_630_000
  const text = localTime(new Date(typed).toISOString())
  await start.fill('25:00')
  await button(page, '돌아가기').click()
  await page.getByText('날짜와 시간을 읽을 수 없어요').waitFor()
  await start.fill(text)
  await setClock(app, begun + 6 * 3_600_000)
  await expect.poll(() => clock(page).textContent()).toBe('6:00:00')
  expect(await start.inputValue()).toBe(text)
  await button(page, '기록').click()
  await clock(page).waitFor({ state: 'detached' })
  await expect
    .poll(() => page.evaluate(id => orvanel.sessions.get(id), session.id))
    .toMatchObject({
      workspaceName: '잡지 일',
      log: '',
      segments: [
        { workspaceName: '봄호 편집', startedAt: session.startedAt, source: 'corrected' },
        { workspaceName: '인터뷰 정리', startedAt: new Date(typed).toISOString(), source: 'corrected' },
      ],
    })
})

test('a vesk’s page can’t be left until unsaved input in its settings is saved or cancelled', async () => {
  await using app = await device('settings', 'settings@example.com')
  const page = await app.window()
  await page.getByRole('button', { name: '+ 새 베스크' }).click()
  await page.keyboard.insertText('봄호 편집')
  await page.keyboard.press('Enter')
  await button(page, '베스크 설정').click()
  const settings = page.getByRole('region', { name: '베스크 설정' })

  await settings.getByRole('button', { name: '상태 추가' }).click()
  await settings.getByLabel('상태 이름').fill('답 기다림')
  await page.keyboard.press('Escape')
  await expect.poll(() => settings.isVisible()).toBe(true)
  await settings.getByRole('button', { name: '상태 추가' }).click()
  await settings.getByLabel('상태 이름').fill('완료')
  await page.keyboard.press('Enter')
  await settings.getByRole('alert').getByText('상태 이름이 겹칩니다').waitFor()
  await page.mouse.click(1200, 700)
  await button(page, '작업').click()
  await settings.waitFor()
  await settings.getByRole('alert').getByText('이름을 저장하거나 취소해 주세요').waitFor()
  await settings.getByLabel('상태 이름').fill('답 기다림')
  await page.keyboard.press('Enter')

  const state = settings.getByRole('listitem').filter({ hasText: '답 기다림' })
  await state.waitFor()
  await page.evaluate(async () => {
    const workspaceId = (await orvanel.workspaces.list())[0]!.id
    const state = (await orvanel.taskStates.list(workspaceId)).find(({ name }) => name === '답 기다림')!
    const task = await orvanel.items.create({ title: '필자에게 묻기', workspaceId, kind: 'task' })
    const seen = { ...task, stateId: null }
    await orvanel.items.setStatus(task.id, { to: { kind: 'state', id: state.id }, seen })
  })
  await state.getByRole('button', { name: '삭제' }).click()
  await settings.getByText('미완료 작업 1개를 옮깁니다').waitFor()
  await settings.getByLabel('이 상태의 작업을 옮길 곳').selectOption({ label: '진행 중' })
  await settings.locator('.recess').getByRole('button', { name: '삭제' }).click()
  await state.waitFor({ state: 'detached' })

  await settings.getByLabel('마감').click()
  await expect
    .poll(() => page.evaluate(async () => (await orvanel.workspaces.list())[0]!.hiddenFields))
    .toBe('["deadline"]')
  await button(page, '베스크 설정 닫기').click()
  await button(page, '작업').click()
  await page.getByRole('heading', { level: 1, name: '작업' }).waitFor()
})
