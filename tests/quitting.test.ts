// Checks that the user can always leave, or is told what prevents it.
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startAccount } from './support/account.ts'
import { clickToClose } from './support/click-to-close.ts'
import { leaveOver } from './support/leave.ts'
import { startSignedIn } from './support/signed-in.ts'
import { folderForTest } from './support/test-folder.ts'

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

test('while the server answers no requests, the user can close a note, sign out and quit', async () => {
  await using account = await startAccount()
  const [{ app, page, uploaded }, other] = [await account.device(), await account.device()]
  const { id: itemId } = await page.evaluate(() => orvanel.items.create({ title: '우산 챙기기' }))
  await page.evaluate(() => orvanel.workspaces.create('봄호'))
  await button(page, '봄호').click()
  await uploaded()
  account.cloud.faults.silent = true
  for (const at of [page, other.page]) {
    await at.evaluate(() => {
      const { calendar, images, backgroundAi, sync } = orvanel
      for (const ask of [calendar.status, images.usage, backgroundAi.usage, sync.kick]) ask().catch(() => {})
    })
  }
  other.page.evaluate(() => orvanel.account.signOut()).catch(() => {})
  const signedOut = other.app.relaunched()
  await page.evaluate(itemId => orvanel.floating.open({ kind: 'item', itemId }), itemId)
  const note = await app.window('floating')
  await clickToClose(button(note, '플로팅 닫기'))

  // A price that is being asked for doesn't prevent quitting, nor does a sign-in that waits for the browser.
  await button(page, '베스크 설정').click()
  await button(page, '배경 바꾸기').click()
  await button(page, 'AI로 만들기').click()
  await page.getByText('확인 중').first().waitFor()
  page.evaluate(() => orvanel.account.signIn()).catch(() => {})
  await expect
    .poll(() => page.evaluate(async () => (await orvanel.account.status()).phase))
    .toBe('authorizing')
  expect(await app.quit()).toBe(0)
  await signedOut
  await button(await other.app.window(), 'Google로 계속').waitFor()
})

test('unsaved input prevents quitting and gives the reason; after its subject is deleted, it no longer does', async () => {
  await using app = await startSignedIn({ userData: folderForTest() })
  const [page, other] = [await app.window(), await app.window('capture')]
  const quit = () => app.run(({ app }) => app.quit())
  await button(page, '설정').waitFor()
  const refusal = (text: string) => page.locator('.leave-notice').getByText(text)
  const vesk = await other.evaluate(async () => {
    const group = await orvanel.groups.create('잡지')
    const vesk = await orvanel.workspaces.create('봄호')
    const section = await orvanel.items.createSection(vesk.id, '교정')
    const { id: itemId } = await orvanel.items.create({ title: '초고 내일', workspaceId: vesk.id })
    await orvanel.floating.open({ kind: 'item', itemId })
    return { id: vesk.id, groupId: group.id, itemId, section }
  })

  // A half-typed name prevents quitting, but not closing another window.
  await button(page, '잡지').click()
  await button(page, '이름 변경').click()
  await page.getByLabel('그룹 이름').fill('계간지')
  const note = await app.window('floating')
  await note.getByLabel('제목', { exact: true }).waitFor()
  await clickToClose(button(note, '플로팅 닫기'))
  // Disabling the page for a leave blurs the field, but must not count as leaving it.
  await page.locator('main').evaluate(async main => {
    main.toggleAttribute('inert')
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
    main.toggleAttribute('inert')
  })
  await quit()
  await refusal('그룹 이름을 저장하거나 취소하세요').waitFor()
  expect(await page.getByText('계정 전환 중입니다').count()).toBe(0)

  // The group is deleted elsewhere: the page can be left, and the name is kept as a draft.
  await leaveOver(other)
  await other.evaluate(id => orvanel.groups.delete(id), vesk.groupId)
  await page.getByLabel('그룹 이름').waitFor({ state: 'detached' })
  await button(page, '봄호').click()
  const drafts = () => other.evaluate(async () => JSON.stringify(await orvanel.drafts.list()))
  expect(await drafts()).toContain('계간지')

  // A vesk's unsaved name doesn't prevent quitting.
  await page.getByRole('heading', { name: '봄호' }).dblclick()
  await page.getByLabel('베스크 이름').fill('여름호')
  await button(page, '작업').click()
  await page.locator('.items').waitFor()
  await button(page, '베스크').click()
  await page.getByRole('heading', { name: '여름호' }).waitFor()

  // Unsaved input in a closed section is shown again.
  await button(page, '초고').click()
  await button(page, '일수로 지정').click()
  await page.getByLabel('오늘부터 일수').fill('3일')
  await button(page, '일수로 지정').click()
  await quit()
  await refusal('날짜 입력을 적용하거나 되돌리세요').waitFor()
  await leaveOver(other)
  await page.getByLabel('오늘부터 일수').press('Escape')
  await expect.poll(() => page.getByText('날짜 입력을 적용하거나 되돌리세요').count()).toBe(0)
  await page.locator('.item-detail').getByRole('button', { name: '닫기', exact: true }).click()

  // A read during a refused quit leaves no error message in the running session.
  await button(page, '시작').click()
  await button(page, '종료').waitFor()
  await other.getByRole('textbox').fill('인쇄소에 전화')
  await app.run(({ app, BrowserWindow }) => {
    app.quit()
    for (const { webContents } of BrowserWindow.getAllWindows())
      webContents.send('data:changed', { tables: ['items', 'sessions'] })
  })
  await other.getByText('수집한 내용을 저장하거나 취소하세요').waitFor()
  await page.locator('main:not([inert])').waitFor()
  await expect.poll(() => page.getByText('계정 전환 중입니다').count()).toBe(0)
  await other.getByRole('textbox').fill('')

  // The name of a new section can be typed on after a refused quit.
  await button(page, '추가').click()
  await page.getByRole('menuitem', { name: '할 일 섹션' }).click()
  await page.getByLabel('섹션 이름').fill('조판')
  await quit()
  await refusal('섹션 이름을 저장하거나 취소하세요').waitFor()
  await leaveOver(other)
  await page.getByLabel('섹션 이름').and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Escape')
  await page.getByLabel('섹션 이름').waitFor({ state: 'detached' })

  // The vesk is deleted elsewhere while a section is being renamed: its session can still be ended.
  await button(page, '교정 배치 메뉴').click()
  await page.getByRole('menuitem', { name: '이름 변경' }).click()
  await page.getByLabel('섹션 이름').fill('교열')
  await quit()
  await refusal('섹션 이름을 저장하거나 취소하세요').waitFor()
  await expect.poll(() => page.getByText('계정 전환 중입니다').count()).toBe(0)
  await leaveOver(other)
  await other.evaluate(id => orvanel.workspaces.delete(id), vesk.id)
  await page.getByLabel('섹션 이름').waitFor({ state: 'detached' })
  await button(page, '종료').click()

  // The message about unsaved input disappears with that input.
  const log = page.locator('.slip').getByRole('textbox')
  await log.fill('교정지 받음')
  await quit()
  await refusal('작성 중인 세션 기록이 있습니다').waitFor()
  await leaveOver(other)
  await page.locator('main:not([inert])').waitFor()
  await log.fill('')
  await expect.poll(() => page.getByText('작성 중인 세션 기록이 있습니다').count()).toBe(0)
  await button(page, '기록').click()
  await button(page, '작업').click()
  await page.locator('.items').waitFor()
  expect(await drafts()).toContain('교열')

  // A note that closes right after the last key press leaves no draft of saved text.
  await other.evaluate(itemId => orvanel.floating.open({ kind: 'item', itemId }), vesk.itemId)
  const again = await app.window('floating')
  await again.getByLabel('제목', { exact: true }).fill('재고')
  await clickToClose(button(again, '플로팅 닫기'))
  expect(await other.evaluate(id => orvanel.items.get(id), vesk.itemId)).toMatchObject({ title: '재고' })
  expect(await drafts()).not.toContain('재고')

  // Quitting waits for a session's log and a rhythm that are being saved.
  await other.evaluate(() => orvanel.workspaces.create('가을호'))
  await button(page, '베스크').click()
  await button(page, '가을호').click()
  await button(page, '시작').click()
  await button(page, '종료').click()
  await app.run(({ ipcMain }) => {
    const answer = ipcMain.answer.bind(ipcMain)
    const saved = new Promise(done => Object.assign(globalThis, { finishSaving: done }))
    ipcMain.answer = async (...request) => {
      const result = await answer(...request)
      // Otherwise, reading the session would show that it has ended.
      if (['sessions:stop', 'sessions:active', 'rhythm:save'].includes(request[0])) await saved
      return result
    }
  })
  await log.fill('표지 고름')
  await log.press('Enter')
  await button(page, '리듬 목록').click()
  await page.getByRole('menuitem', { name: '새 리듬' }).click()
  await page.getByLabel('리듬 이름').fill('짧게')
  await page.getByLabel('리듬 이름').press('Enter')
  // Requests arrive in order: once this one is answered, the rhythm's has arrived, so that quitting waits for it.
  await page.evaluate(() => orvanel.account.status())
  const refused = page
    .locator('.leave-notice')
    .waitFor()
    .then(
      () => true,
      () => false,
    )
  const left = app.quit()
  await page.locator('main[inert]').waitFor()
  // The window first writes its drafts, and then decides. This request is answered after those.
  await page.evaluate(() => orvanel.drafts.save(crypto.randomUUID(), '리듬', null))
  await app.run(() => Reflect.get(globalThis, 'finishSaving')())
  expect([await refused, await left]).toEqual([false, 0])
})

test('over a dialog, a refused leave only gives its reason; without one, it opens the unsaved input', async () => {
  await using app = await startSignedIn({ userData: folderForTest() })
  const page = await app.window()
  await button(page, '설정').waitFor()
  const itemId = await page.evaluate(async () => {
    const { id: workspaceId } = await orvanel.workspaces.create('봄호')
    return (await orvanel.items.create({ title: '초고', workspaceId })).id
  })
  await button(page, '봄호').click()
  await button(page, '베스크 설정').click()
  await button(page, '+ URL').click()
  const url = page.getByLabel('추가할 URL')
  await url.fill('velo.kr')
  await page.locator('.plate h1').click()
  await url.waitFor({ state: 'hidden' })

  const dialog = page.locator('dialog:modal')
  const title = page.getByLabel('제목', { exact: true })
  const quit = () => app.run(({ app }) => app.quit())
  const refused = async () => {
    await page.locator('.leave-notice').getByText('URL은 https:// 로 시작해야 합니다').waitFor()
    await page.locator('main:not([inert])').waitFor()
    expect([await dialog.count(), await url.isVisible()]).toEqual([1, false])
  }
  await button(page, '설정').click()
  await button(page, '로그아웃').click()
  await refused()
  // The settings can be closed once the account is idle again.
  await button(page, '로그아웃').waitFor()
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })

  await button(page, '초고').click()
  await title.press('End')
  await quit()
  await refused()
  await page.keyboard.type(' 1장')
  expect(await title.inputValue()).toBe('초고 1장')
  // The same for a navigation, here from a floating window.
  await page.evaluate(itemId => orvanel.floating.open({ kind: 'item', itemId }), itemId)
  const note = await app.window('floating')
  await button(note, '앱에서 보기').click()
  await refused()

  await title.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  await quit()
  await url.and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Escape')
  expect(await app.quit()).toBe(0)
})

test('a date that is still being typed is stored on quitting, unless it can’t be read', async () => {
  const userData = folderForTest()
  await using app = await startSignedIn({ userData })
  let page = await app.window()
  await button(page, '작업').click()
  const { id } = await page.evaluate(() => orvanel.items.create({ title: '초고', dueDate: '2027-03-12' }))
  await button(page, '초고').click()
  await page.getByLabel('날짜', { exact: true }).click()
  await page.keyboard.type('3/32')
  await app.run(({ app }) => app.quit())
  await page.locator('.leave-notice').getByText('날짜를 읽을 수 없어요').waitFor()
  await page.getByLabel('날짜', { exact: true }).fill('3/15')
  expect(await app.quit()).toBe(0)
  await app.start()
  page = await app.window()
  await expect
    .poll(() => page.evaluate(id => orvanel.items.get(id), id).catch(() => null))
    .toMatchObject({ dueDate: '2027-03-15' })
})

test('the user can leave although a page hangs', async () => {
  await using app = await startSignedIn({ userData: folderForTest() })
  const page = await app.window()
  await button(page, '설정').waitFor()
  await page.evaluate(() => {
    setTimeout(() => {
      for (;;);
    })
  })
  await app.run(({ desktop }) => {
    desktop.answers.push({
      // Without a parent window, the question would stop the main process on macOS.
      get response() {
        return desktop.dialogs.at(-1)?.hasParent ? 0 : 1
      },
    })
  })
  expect(await app.quit()).toBe(0)
})
