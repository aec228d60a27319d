import { afterAll, beforeAll, expect, test } from 'vitest'
import type { App } from './support/app.ts'
import { onLeave, startSignedIn } from './support/signed-in.ts'
import { folderForFile } from './support/test-folder.ts'

const userData = folderForFile()
let app: App
beforeAll(async () => {
  app = await startSignedIn({ userData })
  await onLeave(await app.window())
  await onLeave(await app.window('capture'))
})
afterAll(async () => {
  await app?.close()
})

test('a session start hides the other apps, opens the vesk and counts in the menu bar, without recording activity', async () => {
  const main = await app.window()
  const { results, session } = await main.evaluate(async () => {
    const { id } = await orvanel.workspaces.create('집필')
    await orvanel.workspaces.addResource(id, { kind: 'app', target: 'com.example.writer', label: 'Writer' })
    await orvanel.workspaces.addResource(id, { kind: 'url', target: 'https://example.com/', label: '자료' })
    return orvanel.sessions.start(id)
  })
  expect(results.map(({ ok }) => ok)).toEqual([true, true])
  const programs = await app.run(({ desktop }) => desktop.programs)
  expect(programs.map(([program]) => program)).toEqual(['osascript', 'open', 'open'])
  expect(programs.slice(1)).toEqual([
    ['open', '-b', 'com.example.writer'],
    ['open', 'https://example.com/'],
  ])
  const title = () => app.run(({ desktop }) => [...desktop.trays][0]?.getTitle())
  expect(await title()).toMatch(/^집필 0:\d\d$/)
  // Long enough for an activity sample, which the user hasn't allowed.
  await expect.poll(title).not.toMatch(/ 0:0[0-2]$/)
  await main.evaluate(id => orvanel.sessions.stop(id, ''), session.id)
  expect(await title()).toBe('오르바넬')
  await expect
    .poll(() => main.evaluate(() => orvanel.activity.list({ from: 0, to: Date.now() + 1 })))
    .toEqual([])
  expect(await app.run(({ desktop }) => desktop.probes)).toBe(0)
})

test('a task floats above the other apps, folds to its header and leads back to the main window', async () => {
  const main = await app.window()
  const item = await main.evaluate(async () => {
    const item = await orvanel.items.create({ title: '우산 챙기기' })
    const target = { kind: 'item', itemId: item.id } as const
    await Promise.all([orvanel.floating.open(target), orvanel.floating.open(target)])
    return item
  })
  const window = await app.window('floating')
  expect(app.windows('floating')).toHaveLength(1)
  expect(await window.evaluate(() => orvanel.floating.context())).toEqual({
    target: { kind: 'item', itemId: item.id },
    collapsed: false,
  })
  const revealed = main.evaluate(
    () => new Promise(shown => orvanel.floating.onReveal((target, stop) => shown([target, stop]))),
  )
  await window.evaluate(() => orvanel.floating.reveal())
  expect(await revealed).toEqual([{ kind: 'item', itemId: item.id }, false])

  const height = () =>
    app.run(({ BrowserWindow }) =>
      BrowserWindow.getAllWindows()
        .filter(window => window.webContents.getURL().endsWith('#floating'))
        .map(window => window.getBounds().height),
    )
  expect(await height()).toEqual([440])
  await window.evaluate(() => orvanel.floating.collapse(true))
  expect(await height()).toEqual([44])
  await onLeave(window, { ok: false, reason: '항목을 저장하거나 취소하세요' })
  await window.evaluate(() => orvanel.floating.close())
  // The window refuses to close, and shows the reason.
  await expect.poll(height).toEqual([440])

  await onLeave(window)
  const close = () => window.evaluate(() => orvanel.floating.close()).catch(() => {})
  await expect.poll(() => close().then(height)).toEqual([])
})

test('the floating timer gets larger for a rhythm, and stays so', async () => {
  const main = await app.window()
  const sessionId = await main.evaluate(async () => {
    const { session } = await orvanel.sessions.start((await orvanel.workspaces.create('공부')).id)
    await orvanel.floating.open({ kind: 'timer', sessionId: session.id })
    return session.id
  })
  const bounds = () => app.run(({ BrowserWindow }) => BrowserWindow.getAllWindows().at(-1)?.getBounds())
  expect(await bounds()).toMatchObject({ y: 64, width: 320, height: 280 })
  await app.run(({ BrowserWindow, screen }) => {
    BrowserWindow.getAllWindows()
      .at(-1)
      ?.setPosition(0, screen.getPrimaryDisplay().workArea.height - 280)
  })
  const low = await bounds()
  await main.evaluate(id => orvanel.rhythm.start(id, 'preset:50-10'), sessionId)
  const grown = { ...low, y: low!.y - 150, height: 430 }
  expect(await bounds()).toEqual(grown)
  await main.evaluate(id => orvanel.sessions.stop(id, ''), sessionId)
  expect(await bounds()).toEqual(grown)
})

test('a missing target can’t be opened in a floating window', async () => {
  const refusal = (await app.window()).evaluate(() =>
    orvanel.floating.open({ kind: 'timer', sessionId: 'gone' }),
  )
  await expect(refusal).rejects.toThrow('플로팅으로 열 대상을 찾지 못했습니다')
})
