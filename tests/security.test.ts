import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type App, startApp } from './support/app.ts'

let app: App
let page: Page
beforeAll(async () => {
  app = await startApp()
  page = await app.window()
  await page.getByRole('combobox').waitFor()
})
afterAll(() => app?.close())

test('pages have no access to Node, and only the bridge connects them to the app', async () => {
  const preferences = await app.run(({ BrowserWindow }) =>
    BrowserWindow.getAllWindows().map(window => window.options.webPreferences ?? {}),
  )
  expect(preferences).toHaveLength(2)
  for (const { contextIsolation, nodeIntegration, webSecurity, webviewTag } of preferences) {
    expect([
      contextIsolation ?? true,
      nodeIntegration ?? false,
      webSecurity ?? true,
      webviewTag ?? false,
    ]).toEqual([true, false, true, false])
  }
  expect(await page.evaluate(() => [typeof globalThis.process, typeof globalThis.require])).toEqual([
    'undefined',
    'undefined',
  ])
})

test('the content security policy refuses foreign scripts, eval, frames and all connections', async () => {
  const refused = await page.evaluate(async () => {
    const directives = new Set<string>()
    addEventListener('securitypolicyviolation', event => directives.add(event.effectiveDirective))
    const add = (html: string) => document.body.append(document.createRange().createContextualFragment(html))
    add('<script>window.injected = 1</script><script src="https://example.com/a.js"></script>')
    add('<img src="https://example.com/a.png"><iframe src="https://example.com/"></iframe>')
    await fetch('https://example.com/').catch(() => {})
    // In a task of its own: code that a test runs directly isn't subject to the policy.
    const evaluated = await new Promise(done =>
      setTimeout(() => {
        try {
          done(new Function('return 1')())
        } catch {
          done('refused')
        }
      }),
    )
    // On a busy machine, the reports take a while.
    for (let tries = 0; directives.size < 5 && tries < 100; tries++) {
      await new Promise(done => setTimeout(done, 200))
    }
    return { directives: [...directives].sort(), evaluated, injected: 'injected' in window }
  })
  expect(refused).toEqual({
    directives: ['connect-src', 'frame-src', 'img-src', 'script-src', 'script-src-elem'],
    evaluated: 'refused',
    injected: false,
  })
})

test('a page can’t navigate elsewhere or open anything', async () => {
  const before = page.url()
  const windows = app.context.pages().length
  expect(await page.evaluate(() => window.open('https://example.com/'))).toBe(null)
  await page.evaluate(() => {
    location.href = 'https://example.com/'
  })
  await page.evaluate(() => {
    const link = Object.assign(document.createElement('a'), { href: 'file:///etc/passwd', target: '_blank' })
    document.body.append(link)
    link.click()
  })
  await page.waitForTimeout(300)
  expect([page.url(), app.context.pages().length]).toEqual([before, windows])
  expect(await app.run(({ desktop }) => desktop.opened)).toEqual([])
})

test('a page may show notifications, and gets no other permission', async () => {
  const states = await page.evaluate(() =>
    Promise.all(
      (['notifications', 'geolocation', 'camera', 'microphone'] as PermissionName[]).map(
        async name => (await navigator.permissions.query({ name })).state,
      ),
    ),
  )
  expect(states).toEqual(['granted', 'denied', 'denied', 'denied'])
  await page.evaluate(() => void new Notification('쉼 5분'))
  await expect
    .poll(() => app.run(({ desktop }) => desktop.notifications.map(({ title }) => title)))
    .toEqual(['쉼 5분'])
})
