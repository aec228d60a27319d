import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { App } from './support/app.ts'
import { onLeave, startSignedIn } from './support/signed-in.ts'
import { folderForTest } from './support/test-folder.ts'

let userData: string
beforeEach(() => {
  userData = folderForTest()
})

/** Records the tables in the change events of a page. */
const listen = (page: Page) =>
  page.evaluate(() => {
    const heard: string[] = []
    Object.assign(window, { heard })
    orvanel.data.onChanged(({ tables }) => void heard.push(...tables))
  })
const heard = (page: Page) => page.evaluate(() => (window as unknown as { heard: string[] }).heard)
const windows = async (app: App) => [await app.window(), await app.window('capture')] as const

test('a task added in one window appears in the others, and is there after a restart', async () => {
  await using app = await startSignedIn({ userData })
  const [main, capture] = await windows(app)
  await listen(main)
  await onLeave(main)
  await onLeave(capture)
  const item = await capture.evaluate(() => orvanel.items.create({ title: '우산 챙기기' }))
  await expect.poll(() => heard(main)).toContain('items')

  await app.restart()
  const again = await windows(app)
  expect(await again[0].evaluate(() => orvanel.items.list())).toEqual([item])
  for (const page of again) await onLeave(page)
})

test('if a window refuses a quit, everything keeps running', async () => {
  await using app = await startSignedIn({ userData })
  const [main, capture] = await windows(app)
  await onLeave(capture)
  await onLeave(main, { ok: false, reason: '항목을 저장하거나 취소하세요' })
  const status = main.evaluate(
    () => new Promise<string>(told => orvanel.account.onChanged(({ phase }) => told(phase))),
  )
  await app.run(({ app }) => app.quit())
  expect(await status).toBe('idle')
  // A window is told of its own writes only by the database's change events.
  await listen(main)
  await main.evaluate(() => orvanel.items.create({ title: '아직 열려 있어요' }))
  await expect.poll(() => heard(main)).toContain('items')
  await onLeave(main)
})

test('the user can quit before the windows have loaded', async () => {
  await using app = await startSignedIn({ userData })
  await app.window()
  expect(await app.quit()).toBe(0)
})

test('the user can quit when a window has loaded but its screen hasn’t rendered yet', async () => {
  await using app = await startSignedIn({ userData })
  const main = await app.window()
  await main.getByRole('button', { name: '설정', exact: true }).waitFor()
  await app.run(({ app }) => {
    app.once('browser-window-created', (_, window) =>
      window.webContents.once('did-finish-load', () => setImmediate(() => app.quit())),
    )
  })
  const { id: itemId } = await main.evaluate(() => orvanel.items.create({ title: '우산 챙기기' }))
  await main.evaluate(itemId => orvanel.floating.open({ kind: 'item', itemId }), itemId)
  expect(await app.ended()).toBe(0)
})

test('the app keeps running without its main window, which the settings menu opens again', async () => {
  await using app = await startSignedIn({ userData })
  const main = await app.window()
  await main.getByRole('button', { name: '설정', exact: true }).waitFor()
  const bounds = { x: 40, y: 60, width: 900, height: 600 }
  await Promise.all([
    main.waitForEvent('close'),
    app.run(({ BrowserWindow }, bounds) => {
      const [window] = BrowserWindow.getAllWindows()
      window?.setBounds(bounds)
      window?.close()
    }, bounds),
  ])
  await app.run(({ Menu }) => Menu.getApplicationMenu()?.getMenuItemById('settings')?.click())
  await (await app.window()).getByRole('dialog', { name: '설정' }).waitFor()
  expect(await app.run(({ BrowserWindow }) => BrowserWindow.getAllWindows().at(-1)?.getBounds())).toEqual(
    bounds,
  )
})

test('closing the quick-add window only hides it', async () => {
  await using app = await startSignedIn({ userData })
  const [main, capture] = await windows(app)
  await onLeave(main)
  await onLeave(capture)
  const panel = (close = false) =>
    app.run(({ BrowserWindow }, close) => {
      const isPanel = (window: (typeof BrowserWindow)['prototype']) =>
        window.webContents.getURL().endsWith('#capture')
      const panel = BrowserWindow.getAllWindows().find(isPanel)
      if (close) panel?.close()
      return panel?.isVisible()
    }, close)
  const press = () => app.run(({ desktop }) => desktop.press('CommandOrControl+Shift+Space'))
  await press()
  expect(await panel()).toBe(true)
  expect(await panel(true)).toBe(false)
  await press()
  expect(await panel()).toBe(true)
})

test('a crashed page is reloaded, and meanwhile doesn’t prevent leaving', async () => {
  await using app = await startSignedIn({ userData })
  const [main, capture] = await windows(app)
  await onLeave(capture)
  const crash = async (page: Page) => {
    const session = await page.context().newCDPSession(page)
    session.send('Page.crash').catch(() => {})
  }
  await crash(main)
  const revived = () => app.windows().find(page => page !== main)
  await expect.poll(() => revived()?.evaluate(() => orvanel.items.list())).toEqual([])
  // A second crash within a minute isn't followed by a reload; the app can still quit.
  await Promise.all([revived()!.waitForEvent('crash'), crash(revived()!)])
  expect(await app.quit()).toBe(0)
})

test('a screen that fails to render shows an error, can be retried, and doesn’t prevent quitting', async () => {
  await using app = await startSignedIn({ userData })
  const main = await app.window()
  // Without the days of the week, the board of dates can't render.
  const tasks = main.getByRole('button', { name: '작업', exact: true })
  await tasks.waitFor()
  await main.evaluate(() => Reflect.deleteProperty(Date.prototype, 'getUTCDay'))
  await tasks.click()
  const failure = main.getByRole('alert').filter({ hasText: '화면을 표시하지 못했습니다' })
  await failure.getByRole('button').click()
  await tasks.click()
  await failure.waitFor()
  expect(await app.quit()).toBe(0)
})

test('a session continues across an update, unless it was left open and the user hasn’t answered yet', async () => {
  const packaged = join(userData, 'resources')
  mkdirSync(packaged)
  writeFileSync(join(packaged, 'app-update.yml'), '')
  await using app = await startSignedIn({ userData, env: { DESKTOP_PACKAGED: packaged } })
  const update = async (version: string) => {
    const [main, capture] = await windows(app)
    await onLeave(main)
    await onLeave(capture)
    await app.run(({ desktop }, version) => {
      desktop.release = { version }
      desktop.answers.push({ response: 0 })
    }, version)
    await main.evaluate(() => orvanel.updates.check())
    await expect.poll(() => main.evaluate(() => orvanel.updates.status())).toMatchObject({ status: 'ready' })
    main.evaluate(() => orvanel.updates.install()).catch(() => {})
    await app.relaunched()
    return app.window()
  }
  const sessionId = await (await app.window()).evaluate(async () => {
    const { id } = await orvanel.workspaces.create('집필')
    return (await orvanel.sessions.start(id)).session.id
  })

  const next = await update('9.9.9')
  await expect
    .poll(() => next.evaluate(() => orvanel.updates.status()))
    .toEqual({
      status: 'idle',
      version: '9.9.9',
      resumedSessionId: sessionId,
    })
  expect((await next.evaluate(() => orvanel.sessions.active()))?.id).toBe(sessionId)
  expect(existsSync(join(userData, 'update-session.json'))).toBe(false)

  await app.kill()
  await app.start()
  const asking = (page: Page) => page.getByRole('region', { name: '세션 복구' }).waitFor()
  await asking(await app.window())
  const last = await update('9.9.10')
  await asking(last)
  await onLeave(last)
  await onLeave(await app.window('capture'))
})

test('on Windows, the session is shown behind the tray icon, and quick add has a different shortcut', async () => {
  await using app = await startSignedIn({ userData, os: 'windows' })
  const [main, capture] = await windows(app)
  await onLeave(main)
  await onLeave(capture)
  const results = await main.evaluate(async () => {
    const { id } = await orvanel.workspaces.create('집필')
    await orvanel.workspaces.addResource(id, { kind: 'url', target: 'https://example.com/', label: '자료' })
    return (await orvanel.sessions.start(id)).results
  })
  expect(results).toMatchObject([{ ok: true }])
  const { toolTip, opened, pressed } = await app.run(({ desktop }) => ({
    toolTip: [...desktop.trays][0]?.toolTip,
    opened: desktop.opened,
    pressed: desktop.press('Control+Alt+Shift+Space'),
  }))
  expect(toolTip).toMatch(/^집필 0:\d\d\n/)
  expect(opened).toEqual(['https://example.com/'])
  expect(pressed).toBe(true)
  expect(await main.evaluate(() => orvanel.platform)).toBe('windows')
  // Apps of other tests may have taken the bridge's ports.
  expect(app.output).not.toMatch(/\[orvanel\](?! bridge)/)
})
