import type { Page } from 'playwright-core'
import type { App } from '../support/app.ts'
import { setClock } from '../support/time.ts'
import type { Picture } from './take.ts'

export const signedIn = true

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const prepared = new WeakSet<App>()

/**
 * The main window with the vesks of someone who makes a magazine; created in another window, so that this one
 * gets change events.
 */
async function desk(app: App): Promise<Page> {
  const page = await app.window()
  await page.setViewportSize({ width: 1280, height: 800 })
  if (prepared.has(app)) return page
  prepared.add(app)
  await (await app.window('capture')).evaluate(async () => {
    const { workspaces, items } = orvanel
    const magazine = await orvanel.groups.create('잡지 일')
    const shop = await orvanel.groups.create('책방 준비')
    const vesks = []
    for (const name of [
      '봄호 편집',
      '인터뷰 정리',
      '여름호 기획',
      '서촌 책방',
      '번역 원고',
      '영어 공부',
      '집안일',
    ]) {
      vesks.push((await workspaces.create(name)).id)
    }
    for (const id of vesks.slice(0, 3)) await orvanel.groups.assign(id, magazine.id)
    await orvanel.groups.assign(vesks[3]!, shop.id)
    const spring = vesks[0]!
    const waiting = await orvanel.taskStates.create(spring, '답 기다림')
    const resources = [
      { kind: 'app', target: 'com.google.Chrome', label: 'Chrome' },
      { kind: 'file', target: '/Users/jiwoo/봄호/봄호 차례 v3.hwpx', label: '봄호 차례 v3.hwpx' },
      { kind: 'file', target: '/Users/jiwoo/봄호/받은 원고', label: '받은 원고' },
      { kind: 'url', target: 'https://docs.example.com/spring', label: 'docs.example.com' },
      { kind: 'url', target: 'https://fonts.example.com/', label: 'fonts.example.com' },
    ] as const
    for (const resource of resources) await workspaces.addResource(spring, resource)
    const stored = (await workspaces.list()).find(({ id }) => id === spring)!.resources
    await workspaces.setResourceArgs(spring, stored[0]!.id, '--profile-directory="Profile 1"')
    await workspaces.setResourceOpenOnStart(spring, stored.at(-1)!.id, false)
    for (const title of [
      '여는 글 초고 쓰기',
      '표지 문구 세 가지로 좁히기 내일',
      '인쇄소에서 종이 견본 받기 이번 주',
    ]) {
      await items.create({ kind: 'task', title, workspaceId: spring })
    }
    for (const title of ['이도현 필자 사진', '최은재 필자 인터뷰']) {
      const task = await items.create({ kind: 'task', title, workspaceId: spring })
      await items.setStatus(task.id, {
        to: { kind: 'state', id: waiting.id },
        seen: { ...task, stateId: null },
      })
    }
    const body = '다시 피는 것들\n\n느리게 오는 봄\n\n흙을 만지는 계절'
    await items.create({ kind: 'note', title: '표지 문구 후보', body, workspaceId: spring })
  })
  await button(page, '목록').click()
  await button(page, '봄호 편집').first().click()
  return page
}

async function openVesk(app: App): Promise<Page> {
  const page = await desk(app)
  await button(page, '봄호 편집').first().click()
  await page.getByRole('heading', { name: '봄호 편집' }).waitFor()
  return page
}

/** Starts a session and its rhythm, and advances the clock by a quarter of an hour. */
async function work(app: App, name: string): Promise<Page> {
  const page = await desk(app)
  await button(page, name).first().click()
  await button(page, '시작').click()
  const task = page.getByLabel('시간을 기록할 작업')
  const vesk = page.getByLabel('시간을 기록할 베스크')
  await task.waitFor()
  if (await vesk.isVisible()) await vesk.selectOption({ label: '봄호 편집' })
  await task.selectOption({ label: '여는 글 초고 쓰기' })
  await page.getByRole('button', { name: '리듬 · 뽀모도로 25/5' }).click()
  await page.getByRole('button', { name: /리듬 · 작업/ }).waitFor()
  await setClock(app, Date.now() + 13.5 * 60_000)
  await page.getByText('13:3', { exact: false }).first().waitFor()
  return page
}

/** Ends the session and restores the clock. */
async function rest(app: App, page: Page): Promise<void> {
  await setClock(app, null)
  if (await button(page, '종료').isVisible()) await button(page, '종료').click()
  await page.getByRole('textbox', { name: '세션 기록' }).press('Enter')
  await page.getByRole('timer').waitFor({ state: 'detached' })
}

async function stop(page: Page, log: string): Promise<Page> {
  await button(page, '종료').click()
  await page.getByRole('textbox', { name: '세션 기록' }).fill(log)
  return page
}

export const pictures: Record<string, Picture> = {
  'vesk-settings': async app => {
    const page = await openVesk(app)
    await button(page, '베스크 설정').click()
    await page.getByText('답 기다림').first().hover()
    return page
  },
  'vesk-settings-edit': async app => {
    const page = await openVesk(app)
    const settings = page.getByRole('region', { name: '베스크 설정' })
    if (!(await settings.isVisible())) await button(page, '베스크 설정').click()
    const state = settings.getByRole('listitem').filter({ hasText: '답 기다림' })
    await state.getByRole('button', { name: '삭제' }).click()
    await button(page, '인자').click()
    return page
  },
  group: async app => {
    const page = await desk(app)
    await button(page, '잡지 일').click()
    await page.getByRole('listitem').filter({ hasText: '인터뷰 정리' }).last().hover()
    return page
  },
  session: app => work(app, '봄호 편집'),
  'session-stop': async app => {
    const page = await app.window()
    if (!(await button(page, '종료').isVisible())) await work(app, '봄호 편집')
    return stop(page, '여는 글 초고 절반')
  },
  allocation: async app => {
    const page = await app.window()
    if (await page.getByRole('timer').isVisible()) await rest(app, page)
    await work(app, '잡지 일')
    await page.getByLabel('시간을 기록할 베스크').selectOption({ label: '인터뷰 정리' })
    await page.getByRole('button', { name: /인터뷰 정리 기록 중/ }).waitFor()
    await setClock(app, Date.now() + 22 * 60_000)
    await page.getByText('22:0').first().waitFor()
    await stop(page, '여는 글 초고 마침, 녹취 앞부분 정리')
    await button(page, '시간 배분 수정').click()
    return page
  },
}
