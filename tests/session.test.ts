import { expect, test } from 'vitest'
import { startApp } from './support/app.ts'
import { rememberAccount, startSignedIn } from './support/signed-in.ts'
import { folderForFile, folderForTest } from './support/test-folder.ts'

const userData = folderForFile()

test('a session opens its vesk’s resources and records what was in front', async () => {
  rememberAccount(userData)
  await using app = await startApp({ userData })
  const page = await app.window()
  const { session, results } = await page.evaluate(async () => {
    const off = (await orvanel.activity.state()).settings
    await orvanel.activity.configure({ ...off, enabled: true })
    const { id } = await orvanel.workspaces.create('논문')
    await orvanel.workspaces.addResource(id, { kind: 'url', target: 'https://example.com/', label: '' })
    await orvanel.workspaces.addResource(id, { kind: 'app', target: 'com.example.notes', label: '' })
    return orvanel.sessions.start(id)
  })
  expect(results).toMatchObject([{ ok: true }, { ok: true }])
  expect(await app.run(({ desktop }) => desktop.programs.filter(([command]) => command === 'open'))).toEqual([
    ['open', 'https://example.com/'],
    ['open', '-b', 'com.example.notes'],
  ])

  // The session starts before its resources open, so a sample may also see what was in front until then.
  const lastSeen = () =>
    page.evaluate(async () => (await orvanel.activity.list({ from: 0, to: Date.now() + 1 }))[0])
  await expect.poll(lastSeen).toMatchObject({
    sessionId: session.id,
    sessionName: '논문',
    appId: 'com.example.notes',
    source: 'native',
  })
  await page.evaluate(id => orvanel.sessions.stop(id, '서론'), session.id)
  await expect.poll(() => page.evaluate(async () => (await orvanel.activity.state()).status)).toBe('waiting')
})

test('a session that ends elsewhere is closed in the window, and its unsaved log is kept as a draft', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  const other = await app.window('capture')
  await other.evaluate(() => orvanel.workspaces.create('교정'))
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('교정').click()
  await button('시작').click()
  await button('종료').click()
  await page.getByRole('textbox', { name: '세션 기록' }).fill('여는 글')
  await other.evaluate(async () => {
    const { id } = (await orvanel.sessions.active())!
    await orvanel.sessions.stop(id, '')
  })
  await page.getByRole('timer').waitFor({ state: 'detached' })
  const drafts = () => page.evaluate(async () => (await orvanel.drafts.list()).map(({ content }) => content))
  await expect.poll(drafts).toEqual([expect.stringContaining('여는 글')])
  await button('시작').waitFor()
})

test('a session goes on while the main window is closed, and is asked about only if an earlier launch left it open', async () => {
  await using app = await startSignedIn({ userData: folderForTest() })
  await (await app.window('capture')).evaluate(() => orvanel.workspaces.create('교정'))
  const button = async (name: string) => (await app.window()).getByRole('button', { name, exact: true })
  const reopen = async () => {
    const closed = (await app.window()).waitForEvent('close')
    await app.run(({ BrowserWindow }) =>
      BrowserWindow.getAllWindows()
        .find(({ webContents }) => !webContents.getURL().includes('#'))!
        .close(),
    )
    await closed
    await app.run(({ desktop }) => [...desktop.trays][0]!.press())
  }
  await (await button('교정')).click()
  await (await button('시작')).click()
  await (await button('종료')).waitFor()
  await reopen()
  await (await button('종료')).waitFor()

  await app.kill()
  await app.start()
  await (await button('계속')).waitFor()
  await reopen()
  await (await button('계속')).click()
  await (await button('종료')).waitFor()
  await reopen()
  await (await button('종료')).waitFor()
})

test('a group session keeps its corrected times while it goes on, and when it is deleted on another page and restored', async () => {
  await using app = await startSignedIn({ userData: folderForTest() })
  const page = await app.window()
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('설정').waitFor()
  await (await app.window('capture')).evaluate(async () => {
    const group = await orvanel.groups.create('잡지 일')
    for (const name of ['인터뷰', '교정'])
      await orvanel.groups.assign((await orvanel.workspaces.create(name)).id, group.id)
  })
  await button('잡지 일').click()
  const vesk = page.locator('.group').getByRole('button', { name: '교정', exact: true })
  const place = await vesk.boundingBox()
  await button('시작').click()
  const recorded = page.getByLabel('시간을 기록할 베스크')
  await recorded.waitFor()
  // The next click may already be meant for this row.
  expect(await vesk.boundingBox()).toEqual(place)
  await recorded.selectOption('인터뷰')
  await button('종료').click()
  await button('시간 배분 수정').click()

  // On another page, a start that can't be read would be lost.
  const start = page.getByLabel('구간 2 시작')
  await start.fill('아침쯤')
  await button('작업').click()
  await page.getByText('날짜와 시간을 읽을 수 없어요').waitFor()
  await expect.poll(() => start.evaluate(field => field === document.activeElement)).toBe(true)
  expect(await start.inputValue()).toBe('아침쯤')
  await start.press('Escape')
  await page.getByLabel('구간 1 베스크').selectOption('교정')

  // A change from the floating timer refuses the correction, which the user sees in a low window, too.
  const { width, height } = page.viewportSize()!
  await page.setViewportSize({ width, height: 440 })
  await page.evaluate(async () => orvanel.sessions.allocate((await orvanel.sessions.active())!.id, null))
  await page.getByText('다른 창에서 배분이 바뀌었습니다').waitFor()
  await button('기록').click()
  const refusal = page.getByText('다른 창에서 시간 배분이 바뀌었습니다')
  await refusal.waitFor()
  await expect.poll(async () => (await refusal.boundingBox())!.y).toBeLessThan(420)
  await page.setViewportSize({ width, height })
  await button('돌아가기').click()
  await page.locator('h1:focus').waitFor()
  await recorded.selectOption('교정')
  const id = await page.evaluate(async () => (await orvanel.sessions.active())!.id)
  await button('작업').click()
  await button('종료').click()
  // A session can be deleted whatever is in its fields.
  await start.fill('아침쯤')
  await button('삭제').click()
  await button('되돌리기').click()
  const names = () =>
    page.evaluate(async id => {
      const { status, segments } = (await orvanel.sessions.get(id))!
      return [status, ...segments!.map(({ workspaceName }) => workspaceName)]
    }, id)
  await expect.poll(names).toEqual(['completed', '교정', '인터뷰', null, '교정'])

  // The window can be closed while the times are shown for correction, but unchanged.
  await button('베스크').click()
  await button('잡지 일').click()
  await button('시작').click()
  await button('종료').click()
  await button('시간 배분 수정').click()
  const closed = page.waitForEvent('close')
  await app.run(({ BrowserWindow }) =>
    BrowserWindow.getAllWindows()
      .find(({ webContents }) => !webContents.getURL().includes('#'))!
      .close(),
  )
  await closed
})

test('a session’s start that can’t be read keeps no task open that covers it', async () => {
  await using app = await startSignedIn({ userData: folderForTest() })
  const page = await app.window()
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('설정').waitFor()
  await page.evaluate(async () => {
    const group = await orvanel.groups.create('잡지 일')
    const { id } = await orvanel.workspaces.create('교정')
    await orvanel.groups.assign(id, group.id)
    await orvanel.items.create({ title: '초고', workspaceId: id })
  })
  await button('잡지 일').click()
  await button('시작').click()
  await page.getByLabel('시간을 기록할 베스크').selectOption('교정')
  await page.locator('.side').getByText('교정').click()
  await button('초고').waitFor()
  await button('종료').click()
  await button('시간 배분 수정').click()
  const start = page.getByLabel('구간 2 시작')
  await start.fill('아침쯤')
  const task = page.locator('.board-detail')
  await button('초고').click()
  await task.getByRole('button', { name: '닫기' }).click()
  await task.waitFor({ state: 'detached' })
  expect(await start.inputValue()).toBe('아침쯤')
})

test('a task can be chosen right after another one, in the main window and in the floating timer', async () => {
  await using app = await startSignedIn({ userData: folderForTest() })
  const page = await app.window()
  const id = await page.evaluate(async () => {
    const vesk = await orvanel.workspaces.create('봄호 편집')
    for (const title of ['차례', '여는 글']) await orvanel.items.create({ title, workspaceId: vesk.id })
    return (await orvanel.sessions.start(vesk.id)).session.id
  })
  await app.restart()
  const main = await app.window()
  await main.getByRole('button', { name: '계속', exact: true }).click()
  await main.getByRole('button', { name: '타이머 플로팅' }).click()
  // The windows read the session again after each choice, here slowly.
  await app.run(({ ipcMain }) => {
    const answer = ipcMain.answer.bind(ipcMain)
    ipcMain.answer = async (...request) => {
      if (request[0] === 'sessions:active') await new Promise(done => setTimeout(done, 200))
      return answer(...request)
    }
  })
  const recorded = () =>
    main.evaluate(async id => (await orvanel.sessions.get(id))!.taskIntervals!.map(({ title }) => title), id)
  const chosen: string[] = []
  for (const window of [main, await app.window('floating')]) {
    for (const label of ['차례', '여는 글']) {
      await window.getByLabel('시간을 기록할 작업').selectOption({ label })
      chosen.push(label)
    }
    await expect.poll(recorded).toEqual(chosen)
    expect(await window.getByRole('alert').allInnerTexts()).toEqual([])
  }
})
