import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { startCloud } from '#local/cloud/cloud.ts'
import { type App, startApp } from './support/app.ts'
import { button, carry, choose, column, hold, stored, tasks, titles } from './support/items-page.ts'
import { signIn } from './support/sign-in.ts'
import { startSignedIn } from './support/signed-in.ts'
import { folderForTest } from './support/test-folder.ts'

let userData = ''
beforeEach(() => {
  userData = folderForTest()
})

/** The kanban of a vesk with one task, and another window for making changes. */
async function openKanban(app: App) {
  const page = await app.window()
  await page.setViewportSize({ width: 1280, height: 800 })
  await button(page, '작업').click()
  const elsewhere = await app.window('capture')
  const made = await elsewhere.evaluate(async () => {
    const { id: workspaceId } = await orvanel.workspaces.create('논문')
    await orvanel.taskStates.create(workspaceId, '답 기다림')
    const section = await orvanel.items.createSection(workspaceId, '본문')
    const task = await orvanel.items.create({ title: '서론 쓰기', workspaceId })
    return { workspaceId, section, task }
  })
  await page.getByRole('button', { name: '논문, 미완료 1개' }).click()
  await choose(page, '칸반')
  await column(page, '답 기다림').waitFor()
  return { page, elsewhere, ...made }
}

const grip = (page: Page, title: string) =>
  page.getByRole('button', { name: new RegExp(`^${title} .* 끌어 옮기기$`) })

test('a task is dragged to a state, unless it was changed in another window meanwhile', async () => {
  await using app = await startSignedIn({ userData })
  const { page, elsewhere, task } = await openKanban(app)
  await carry(page, grip(page, '서론 쓰기'), '답 기다림')
  await expect.poll(() => titles(page, '답 기다림')).toEqual(['서론 쓰기'])

  await hold(page, grip(page, '서론 쓰기'), '할 일')
  await elsewhere.evaluate(id => orvanel.items.toggle(id), task.id)
  await tasks(page, '완료').waitFor()
  await page.mouse.up()
  await page.getByText('작업 상태가 변경되었습니다. 다시 확인하세요').waitFor()
  await expect.poll(() => titles(page, '완료')).toEqual(['서론 쓰기'])

  // Dropped beside the board, after its row has moved: the row isn't left faded.
  await hold(page, grip(page, '서론 쓰기'), '답 기다림')
  await elsewhere.evaluate(id => orvanel.items.toggle(id), task.id)
  await tasks(page, '완료').waitFor({ state: 'detached' })
  await page.mouse.move(100, 400, { steps: 3 })
  await page.mouse.up()
  await page.mouse.move(110, 400)
  await page.locator('.is-dragged').waitFor({ state: 'detached' })
})

test('a task is moved to a section by mouse and menu, only within its vesk; a deleted section leaves it there', async () => {
  await using app = await startSignedIn({ userData })
  const { page, elsewhere } = await openKanban(app)
  await elsewhere.evaluate(() => orvanel.items.create({ title: '산책' }))
  await page.getByRole('button', { name: '전체 작업, 미완료 2개' }).click()
  await choose(page, ['묶기', '섹션별'])
  await carry(page, grip(page, '산책'), '논문 · 본문')
  await expect.poll(() => page.getByRole('alert').count()).toBe(0)
  await carry(page, grip(page, '서론 쓰기'), '논문 · 본문')
  await expect.poll(() => titles(page, '논문 · 본문')).toEqual(['서론 쓰기'])

  for (const [entry, heading] of [
    ['미분류', '논문 · 미분류'],
    ['본문', '논문 · 본문'],
  ] as const) {
    await button(page, '서론 쓰기 섹션 메뉴').press('Enter')
    await button(page, entry).press('Enter')
    await expect.poll(() => titles(page, heading)).toEqual(['서론 쓰기'])
  }

  await button(page, '본문 섹션 관리').click()
  await page.getByRole('menuitem', { name: '이름 변경' }).click()
  await page.getByRole('textbox', { name: '섹션 이름' }).fill('1장')
  await button(page, '노트').click()
  await page.getByText('섹션 이름을 저장하거나 취소하세요').waitFor()
  await page.getByRole('textbox', { name: '섹션 이름' }).and(page.locator(':focus')).press('Enter')
  await button(page, '1장 섹션 관리').click()
  // Between “아래로” and the entry that deletes at once, a click does nothing.
  const remove = page.getByRole('menuitem', { name: '섹션 삭제 · 작업 유지' })
  await remove.click({ position: { x: 40, y: -10 }, force: true })
  await remove.click()
  await expect.poll(() => titles(page, '논문 · 미분류')).toEqual(['서론 쓰기'])
})

test('a text field stays visible when its column is deleted on another device', async () => {
  await using app = await startSignedIn({ userData })
  const { page, elsewhere, section } = await openKanban(app)
  await choose(page, ['묶기', '섹션별'])
  await column(page, '본문').getByRole('button', { name: '+ 추가' }).click()
  await page.keyboard.insertText('그림 고르기')
  await elsewhere.evaluate(section => orvanel.items.removeSection(section.id, section), section)
  await button(page, '본문 섹션 관리').waitFor({ state: 'detached' })
  await page.keyboard.press('Enter')
  await page.getByText('섹션이 삭제되었습니다. 입력을 보존했습니다').waitFor()
  await expect.poll(() => column(page, '본문').getByRole('textbox').inputValue()).toBe('그림 고르기')
  await page.keyboard.press('Escape')
  await column(page, '본문').waitFor({ state: 'detached' })
})

test('the board, a floating detail and a second device show the same task', async () => {
  const cloud = await startCloud({ folder: join(userData, 'cloud') })
  onTestFinished(() => cloud.stop())
  const board = async (app: App) => {
    const page = await signIn(app, cloud, 'haneul@example.com')
    await button(page, '작업').click()
    await choose(page, '기간 보드')
    return page
  }
  await using desk = await startApp({ userData: join(userData, 'desk'), env: cloud.environment })
  const here = await board(desk)
  await using laptop = await startApp({ userData: join(userData, 'laptop'), env: cloud.environment })
  const there = await board(laptop)
  const bothShow = async (name: string, ...shown: string[]) => {
    for (const page of [here, there]) await expect.poll(() => titles(page, name)).toEqual(shown)
  }

  await column(here, '언젠가').getByRole('button', { name: '+ 추가' }).click()
  await here.keyboard.insertText('보고서')
  await here.keyboard.press('Enter')
  await bothShow('언젠가', '보고서')
  await here.keyboard.press('Escape')
  await here.evaluate(async () => {
    const [task] = await orvanel.items.list()
    await orvanel.floating.open({ kind: 'item', itemId: task!.id })
  })
  const floating = await desk.window('floating')
  await floating.getByRole('button', { name: /^속성 더 보기/ }).click()
  const title = floating.getByRole('textbox').first()

  await carry(there, button(there, '보고서'), '올해')
  await bothShow('올해', '보고서')
  const [[, , year]] = (await stored(there)) as [string[]]
  await expect
    .poll(() => floating.getByRole('combobox', { name: '지평', exact: true }).inputValue())
    .toBe(year)

  await title.fill('연말 보고서')
  await bothShow('올해', '연말 보고서')

  await tasks(here, '올해').getByRole('checkbox').click()
  for (const page of [here, floating, there])
    await page.getByRole('checkbox', { name: '완료 취소' }).waitFor()
})
