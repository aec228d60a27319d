import { setTimeout as pause } from 'node:timers/promises'
import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import { DEFAULT_ROOM_APPEARANCE } from '#shared/records/room-appearance.ts'
import { startApp } from './support/app.ts'
import { livedInProfile } from './support/lived-in.ts'
import { folderForTest } from './support/test-folder.ts'

test('a record can be edited only from its latest log, and restored from the trash', async () => {
  const userData = folderForTest()
  await livedInProfile(userData, { vesks: 1, open: 2, finished: 20, sessions: 20 })
  await using app = await startApp({ userData })
  const page = await app.window()
  const panel = page.getByRole('region', { name: '최근 기록과 자료' })
  const button = (name: string) => panel.getByRole('button', { name, exact: true }).first()
  const field = panel.getByRole('textbox')
  await page.getByRole('button', { name: '베스크 0' }).click()
  await button('최근 기록과 자료').click()
  await button('현재 작업·노트 10개').waitFor()
  await button('지난 기록과 자료 3개').click()

  const elsewhere = await app.window('capture')
  const id = await elsewhere.evaluate(async () => {
    const [vesk] = await orvanel.workspaces.list()
    const { session } = await orvanel.sessions.start(vesk!.id)
    return (await orvanel.sessions.stop(session.id, '서론')).id
  })
  const stored = () => page.evaluate(id => orvanel.sessions.get(id), id)
  await panel.getByText('서론').waitFor()

  await button('기록 수정').click()
  await field.fill('본론')
  // The user closes the panel, and tries to open another page and to quit: the edit stays, and is shown again.
  const refused = panel.getByRole('alert').getByText('고치던 세션 기록이 있습니다')
  await button('지난 기록과 자료 3개').click()
  await button('최근 기록과 자료').click()
  await page.getByRole('button', { name: '휴지통', exact: true }).click()
  await refused.waitFor()
  await button('최근 기록과 자료').click()
  await app.run(({ app }) => app.quit())
  await refused.waitFor()
  expect(await field.inputValue()).toBe('본론')
  await field.click()

  await elsewhere.evaluate(id => orvanel.sessions.editLog(id, '결론', '서론'), id)
  await panel.getByText('결론').waitFor()
  await field.press('Enter')
  await panel.getByRole('alert').getByText('다른 곳에서 기록이 바뀌었습니다').waitFor()
  expect(await field.inputValue()).toBe('본론')
  // Now the user has seen its current text.
  await field.press('Enter')
  await panel.getByText('본론').waitFor()
  await button('기록 수정').click()
  await field.fill(' ')
  await field.press('Enter')
  const emptied = panel.getByText('남긴 글이 없습니다.')
  await emptied.waitFor()

  // Stops the clock, so that the notice doesn't disappear too early.
  await page.clock.install()
  await page.clock.pauseAt(Date.now() + 120_000)
  await button('삭제').click()
  await emptied.waitFor({ state: 'detached' })
  await panel.locator('button:focus', { hasText: '되돌리기' }).waitFor()
  await page.clock.runFor(7900)
  await elsewhere.evaluate(id => orvanel.sessions.restore(id), id)
  await button('되돌리기').click()
  await panel.getByRole('alert').getByText('휴지통에 있는 기록이 아닙니다').waitFor()
  await page.clock.runFor(9000)
  await emptied.waitFor()
  await elsewhere.evaluate(id => orvanel.sessions.trash(id), id)
  await emptied.waitFor({ state: 'detached' })
  await button('되돌리기').click()
  await emptied.waitFor()
  expect([await stored(), await button('되돌리기').count()]).toMatchObject([
    { status: 'completed', log: '' },
    0,
  ])

  await button('삭제').click()
  await button('되돌리기').waitFor()
  const offered = async () => {
    await page.clock.runFor(8000)
    return button('되돌리기').count()
  }
  await expect.poll(offered).toBe(0)
  expect(await stored()).toMatchObject({ status: 'discarded' })

  // Newer records push one out of the list, but not while its log is being edited.
  await button('기록 수정').click()
  await field.fill('결론')
  await button('기록 수정').click()
  await expect.poll(() => field.count()).toBe(2)
  await page.keyboard.press('Escape')
  const newest = await elsewhere.evaluate(async () => {
    const [vesk] = await orvanel.workspaces.list()
    let id = ''
    for (const log of ['하나', '둘', '셋']) {
      const { session } = await orvanel.sessions.start(vesk!.id)
      id = (await orvanel.sessions.stop(session.id, log)).id
    }
    return id
  })
  await panel.getByText('하나').waitFor()
  expect(await field.inputValue()).toBe('결론')
  await field.press('Escape')
  await expect.poll(() => panel.getByRole('button', { name: '기록 수정' }).count()).toBe(3)

  // A record that is deleted elsewhere no longer keeps the user on the page. What was typed stays as a draft.
  await panel
    .getByRole('listitem')
    .filter({ hasText: '셋' })
    .getByRole('button', { name: '기록 수정' })
    .click()
  await field.fill('맺음말')
  await elsewhere.evaluate(id => orvanel.sessions.trash(id), newest)
  await panel.getByRole('alert').getByText('휴지통에 있거나 더 이상 없습니다').waitFor()
  await page.getByRole('button', { name: '휴지통', exact: true }).click()
  await panel.waitFor({ state: 'detached' })
  const drafts = () => elsewhere.evaluate(async () => JSON.stringify(await orvanel.drafts.list()))
  await expect.poll(drafts).toContain('맺음말')

  // A log that is being saved doesn't prevent leaving: that waits for it.
  await page.getByRole('button', { name: '베스크', exact: true }).click()
  await button('최근 기록과 자료').click()
  await button('지난 기록과 자료 3개').click()
  await button('기록 수정').click()
  await field.fill('후기')
  await app.run(({ ipcMain }) => {
    const answer = ipcMain.answer.bind(ipcMain)
    const saved = new Promise(done => Object.assign(globalThis, { finishSaving: done }))
    ipcMain.answer = async (...request) => {
      const result = await answer(...request)
      if (request[0] === 'sessions:editLog') await saved
      return result
    }
  })
  await field.press('Enter')
  await page.getByRole('button', { name: '휴지통', exact: true }).click()
  await page.locator('main[inert]').waitFor()
  await app.run(() => Reflect.get(globalThis, 'finishSaving')())
  await panel.waitFor({ state: 'detached' })
})

test('an item opened from a long panel is visible beside the board', async () => {
  const userData = folderForTest()
  await livedInProfile(userData, { vesks: 1, open: 10, finished: 1, sessions: 1 })
  await using app = await startApp({ userData })
  const page = await app.window()
  await page.evaluate(async settings => {
    const [vesk] = await orvanel.workspaces.list()
    await orvanel.board.saveAppearance(vesk!.id, { ...settings, detail: 'side' })
  }, DEFAULT_ROOM_APPEARANCE)
  await app.restart()
  const main = await app.window()
  const panel = main.getByRole('region', { name: '최근 기록과 자료' })
  await main.getByRole('button', { name: '베스크 0' }).click()
  for (const name of ['최근 기록과 자료', '현재 작업·노트', '작업 8'])
    await panel.getByRole('button', { name }).click()
  const title = main.getByRole('textbox', { name: '제목' })
  await expect
    .poll(() => title.evaluate(field => field.getBoundingClientRect().bottom < innerHeight / 2))
    .toBe(true)
})

test('the panel reads only while it is open, offers nothing during a slow read, and recovers from a failed one', async () => {
  const userData = folderForTest()
  await livedInProfile(userData, { vesks: 1, open: 2, finished: 1, sessions: 1 })
  await using app = await startApp({ userData })
  const page = await app.window()
  const panel = page.getByRole('region', { name: '최근 기록과 자료' })
  const button = (name: string) => panel.getByRole('button', { name })
  // Each read waits until the test lets it answer or fail.
  await app.run(({ ipcMain }) => {
    const answer = ipcMain.answer.bind(ipcMain)
    ipcMain.answer = async (...request) => {
      if (request[0] !== 'resume:context') return answer(...request)
      const fails = await new Promise(release => ipcMain.once('release', release))
      if (fails) throw new Error('읽기 실패')
      return answer(...request)
    }
  })
  const waiting = () => app.run(({ ipcMain }) => ipcMain.listenerCount('release'))
  async function release(fails = false) {
    await expect.poll(waiting).toBeGreaterThan(0)
    // The oldest read alone; each waits with a listener that removes itself.
    await app.run(({ ipcMain }, fails) => void ipcMain.rawListeners('release')[0]!(fails), fails)
  }
  await page.getByRole('button', { name: '베스크 0' }).click()
  await panel.waitFor()
  // Two seconds after the start, the activity has changed once, for which an open panel reads again.
  await expect.poll(() => page.evaluate(async () => (await orvanel.activity.state()).status)).toBe('off')
  // The fake clock is installed in every window, so none may still be loading.
  const elsewhere = await app.window('capture')
  await page.clock.install()
  await page.clock.fastForward(60_000)
  expect(await waiting()).toBe(0)

  await button('최근 기록과 자료').click()
  await release()
  await expect.poll(() => button('기록 요약 보기').isEnabled()).toBe(true)
  await page.clock.fastForward(60_000)
  await expect.poll(() => button('기록 요약 보기').isEnabled()).toBe(false)
  // The window may have started another read meanwhile.
  do await release(true)
  while ((await waiting()) > 0)
  await panel.getByRole('alert').getByText('읽기 실패').waitFor()
  expect(await button('현재 작업·노트').count()).toBe(0)
  await button('다시 읽기').click()
  await release()
  await button('현재 작업·노트').waitFor()

  // A deleted record stays listed until the newest read has answered. Only then does the focus need a new place.
  await button('지난 기록과 자료').click()
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 1000)
  const record = panel.locator('.resume-record')
  await button('삭제').press('Enter')
  await expect.poll(waiting).toBeGreaterThan(0)
  await elsewhere.evaluate(() => orvanel.items.create({ title: '초고' }))
  await expect.poll(waiting).toBeGreaterThan(1)
  while ((await waiting()) > 1) await release()
  await panel.locator('button:focus', { hasText: '삭제' }).waitFor()
  expect(await record.count()).toBe(1)
  /** Answers each read until an element is shown. */
  const answerUntil = (shown: Locator) =>
    expect
      .poll(async () => {
        while ((await waiting()) > 0) await release()
        return shown.isVisible()
      })
      .toBe(true)
  await answerUntil(panel.locator('button:focus', { hasText: '되돌리기' }))
  expect(await record.count()).toBe(0)

  // The restored record gets the focus, although a newer read replaced the one after the restore.
  await button('되돌리기').press('Enter')
  await expect.poll(waiting).toBeGreaterThan(0)
  await elsewhere.evaluate(() => orvanel.items.create({ title: '재고' }))
  await expect.poll(waiting).toBeGreaterThan(1)
  const edit = panel.locator('button:focus', { hasText: '기록 수정' })
  await answerUntil(edit)

  // An edited log stays in its field until it is listed.
  await edit.press('Enter')
  await panel.getByRole('textbox').fill('결론')
  await page.keyboard.press('Enter')
  await expect.poll(waiting).toBeGreaterThan(0)
  await pause(100)
  expect(await panel.getByRole('textbox').inputValue()).toBe('결론')
  await answerUntil(panel.getByText('결론'))

  // As soon as a log is saved, the page can be left.
  await button('기록 수정').press('Enter')
  await panel.getByRole('textbox').fill('맺음')
  await page.keyboard.press('Enter')
  await expect.poll(waiting).toBeGreaterThan(0)
  await pause(100)
  await page.getByRole('button', { name: '휴지통', exact: true }).press('Enter')
  await page.getByRole('heading', { name: '휴지통' }).waitFor()
})
