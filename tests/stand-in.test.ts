// Checks that the stand-in behaves like Electron, as far as the app relies on it, with a small app of its own.
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { App } from '#local/desktop/launch.ts'

interface Api {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
  on(channel: string, listener: (...args: unknown[]) => void): void
  platform: string
}
type Page = Window & typeof globalThis & { api: Api; seen: string[] }

const main = join(import.meta.dirname, 'stand-in/main.ts')
let app: App
beforeAll(async () => {
  app = await App.launch(main)
})
afterAll(() => app?.close())

const invoke = async (channel: string, ...args: unknown[]) =>
  (await app.window('main')).evaluate(([channel, args]) => (window as Page).api.invoke(channel, ...args), [
    channel,
    args,
  ] as const)

test('a user can click and type; the page knows its language and its size', async () => {
  const page = await app.window('main')
  await page.getByRole('button').click()
  expect(await page.getByRole('button').textContent()).toBe('1')
  expect(
    await page.evaluate(() => [
      navigator.language,
      Intl.DateTimeFormat().resolvedOptions().locale,
      innerWidth,
    ]),
  ).toEqual(['ko', 'ko', 900])
  expect(await page.evaluate(() => (window as Page).api.platform)).toBe('darwin')
})

test('requests keep types and argument count, and errors have the same messages as in Electron', async () => {
  const page = await app.window('main')
  const kept = await page.evaluate(async () => {
    const { api } = window as Page
    const loop: { self?: object } = {}
    loop.self = loop
    const sent = [
      undefined,
      null,
      new Uint8Array([1, 255]),
      new Date(5),
      { a: undefined },
      [1n, -0, Number.NaN],
      loop,
    ]
    const back = (await api.invoke('echo', ...sent, new Map([['k', new Set([1])]]))) as typeof sent
    const [none, nothing, bytes, date, record, numbers, looped, map] = back as [
      ...[undefined, null, Uint8Array, Date, object, unknown[], typeof loop, Map<string, Set<number>>],
    ]
    return {
      count: back.length,
      none: none === undefined && nothing === null,
      bytes: bytes instanceof Uint8Array && bytes[1] === 255,
      date: date instanceof Date && +date === 5,
      record: 'a' in record,
      numbers: typeof numbers[0] === 'bigint' && Object.is(numbers[1], -0) && Number.isNaN(numbers[2]),
      loop: looped.self === looped,
      map: map.get('k')?.has(1),
    }
  })
  expect(kept).toEqual({
    count: 8,
    ...{ none: true, bytes: true, date: true, record: true, numbers: true, loop: true, map: true },
  })
  expect(await invoke('echo', 1, 2)).toEqual([1, 2])
  await expect(invoke('fail')).rejects.toThrow(
    "Error invoking remote method 'fail': Error: 저장하지 못했습니다",
  )
  await expect(invoke('nothing')).rejects.toThrow("No handler registered for 'nothing'")
  const refused = page.evaluate(() => (window as Page).api.invoke('echo', () => 1))
  await expect(refused).rejects.toThrow('An object could not be cloned.')
  expect(await page.evaluate(() => Object.isFrozen((window as Page).api))).toBe(true)
})

test('messages to a page keep their order', async () => {
  const page = await app.window('main')
  const got = await page.evaluate(
    () =>
      new Promise<number[]>(done => {
        const all: number[] = []
        const { api } = window as Page
        api.on('tick', i => {
          if (all.push(i as number) === 1000) done(all)
        })
        void api.invoke('burst', 1000)
      }),
  )
  expect(got).toEqual(Array.from({ length: 1000 }, (_, i) => i))
})

test('a shortcut shows the hidden window, and pages and main process agree about the focus', async () => {
  const main = await app.window('main')
  const panel = await app.window('panel')
  expect(await app.run(({ BrowserWindow }) => BrowserWindow.getAllWindows().map(w => w.isVisible()))).toEqual(
    [true, false],
  )
  expect(await panel.evaluate(() => document.hasFocus())).toBe(false)
  await app.run(({ desktop }) => desktop.press('Alt+Space'))
  await expect.poll(() => panel.evaluate(() => document.hasFocus())).toBe(true)
  await expect.poll(() => main.evaluate(() => document.hasFocus())).toBe(false)
  await main.getByRole('button').click()
  await expect.poll(() => panel.evaluate(() => (window as Page).seen)).toEqual(['focus', 'blur'])
  await expect
    .poll(async () => ((await invoke('seen')) as string[]).slice(-4))
    .toEqual(['main blur', 'panel focus', 'panel blur', 'main focus'])
})

test('events outside the app: lock screen, dialogs, menus by keyboard and mouse, and the system’s dark mode', async () => {
  const page = await app.window('main')
  const locked = page.evaluate(() => new Promise(done => (window as Page).api.on('locked', () => done(true))))
  await expect.poll(() => invoke('echo')).toEqual([])
  await app.run(({ powerMonitor }) => void powerMonitor.emit('lock-screen'))
  expect(await locked).toBe(true)

  await app.run(({ desktop }) => void desktop.answers.push({ filePaths: ['/a.txt'] }))
  expect([await invoke('choose'), await invoke('choose')]).toEqual([['/a.txt'], []])

  await app.run(({ Menu, desktop }) => {
    const chosen: string[] = []
    Object.assign(globalThis, { chosen })
    const entry = (label: string) => ({ label, type: 'radio' as const, click: () => void chosen.push(label) })
    const menu = Menu.buildFromTemplate([
      { role: 'appMenu', submenu: [{ ...entry('설정'), accelerator: 'CommandOrControl+,' }] },
      { label: '표시', submenu: [entry('하나'), entry('둘')] },
    ])
    Menu.setApplicationMenu(menu)
    menu.popup()
    desktop.choose('표시', '둘')
  })
  await page.keyboard.press('Meta+,')
  await expect
    .poll(() => app.run(() => (globalThis as unknown as { chosen: string[] }).chosen))
    .toEqual(['둘', '설정'])

  const dark = () => page.evaluate(() => matchMedia('(prefers-color-scheme: dark)').matches)
  expect(await dark()).toBe(false)
  await app.run(({ desktop }) => {
    desktop.dark = true
  })
  await expect.poll(dark).toBe(true)
  await app.run(({ nativeTheme }) => {
    nativeTheme.themeSource = 'light'
  })
  await expect.poll(dark).toBe(false)
})

test('windows answer synchronously, and a refused close keeps the window open', async () => {
  const told = await app.run(({ BrowserWindow }) => {
    const window = new BrowserWindow({ width: 300, height: 200, minHeight: 44, show: false })
    const seen: string[] = []
    window.once('close', (event: { preventDefault(): void }) => {
      seen.push('close')
      event.preventDefault()
    })
    window.on('closed', () => seen.push('closed'))
    window.close()
    window.setBounds({ x: 7, height: 10 })
    const bounds = window.getBounds()
    window.maximize()
    const normal = window.getNormalBounds()
    window.destroy()
    return { seen, bounds, kept: normal.height === bounds.height, gone: window.isDestroyed() }
  })
  expect(told).toMatchObject({
    seen: ['close', 'closed'],
    bounds: { x: 7, height: 44 },
    kept: true,
    gone: true,
  })
})

test('a window that closes while its page loads affects no other', async () => {
  const reached = Promise.withResolvers<void>()
  await using server = createServer(() => reached.resolve()).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  await app.run(({ BrowserWindow }, port) => {
    const window = new BrowserWindow({ show: false })
    Object.assign(globalThis, { loading: window })
    void window.loadURL(`http://127.0.0.1:${port}/`)
  }, port)
  await reached.promise
  await app.run(() => (globalThis as unknown as { loading: { destroy(): void } }).loading.destroy())
  server.closeAllConnections()
  await expect.poll(() => app.run(({ BrowserWindow }) => BrowserWindow.getAllWindows().length)).toBe(2)
  expect(await invoke('echo', 1)).toEqual([1])
})

test('pictures are measured, scaled and encoded in either format', async () => {
  const sizes = await app.run(async ({ nativeImage, app }) => {
    const { writeFileSync } = process.getBuiltinModule('node:fs')
    const dot =
      'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
    const picture = nativeImage
      .createFromDataURL(`data:image/png;base64,${dot}`)
      .resize({ width: 60, height: 30 })
    const file = `${app.getPath('userData')}/picture.jpg`
    writeFileSync(file, picture.toJPEG(90))
    const thumbnail = await nativeImage.createThumbnailFromPath(file, { width: 20, height: 20 })
    const text = await nativeImage
      .createThumbnailFromPath(process.argv[1]!, { width: 9, height: 9 })
      .catch(() => 'refused')
    return [picture, nativeImage.createFromPath(file), thumbnail, nativeImage.createFromPath('/none')]
      .map(image => image.getSize().width / (image.getSize().height || 1))
      .concat(thumbnail.getSize().width, text === 'refused' ? 1 : 0)
  })
  expect(sizes).toEqual([2, 2, 2, 0, 20, 1])
})

test('a page can’t navigate away, open windows or use the network; a crashed one is reloaded', async () => {
  let page = await app.window('main')
  await app.run(({ BrowserWindow }) => {
    const { webContents } = BrowserWindow.getAllWindows()[0]!
    const tried: string[] = []
    Object.assign(globalThis, { tried })
    webContents.on('will-navigate', (event, url) => {
      tried.push(url)
      event.preventDefault()
    })
    webContents.setWindowOpenHandler(({ url }) => {
      tried.push(`open ${url}`)
      return { action: 'deny' }
    })
    webContents.on('render-process-gone', () => webContents.reload())
  })
  expect(await page.evaluate(() => window.open('https://example.com/a'))).toBe(null)
  await page.evaluate(() => {
    location.href = 'https://example.com/b'
  })
  await expect
    .poll(() => app.run(() => (globalThis as unknown as { tried: string[] }).tried))
    .toEqual(['open https://example.com/a', 'https://example.com/b'])
  const fetched = page.evaluate(() =>
    fetch('/index.html').then(
      () => 'fetched',
      () => 'refused',
    ),
  )
  expect(await fetched).toBe('refused')
  // Nor does the mouse's back button lead anywhere.
  const address = page.url()
  await page.goBack()
  expect(page.url()).toBe(address)

  const crashed = page
  const cdp = await app.context.newCDPSession(page)
  void cdp.send('Page.crash').catch(() => {})
  await expect
    .poll(async () => {
      page = await app.window('main')
      return page !== crashed
    })
    .toBe(true)
  await page.getByRole('button').click()
  expect(await page.getByRole('button').textContent()).toBe('1')
})

test('a second launch notifies the first and ends', async () => {
  const second = spawn(
    process.execPath,
    [
      ...process.execArgv.filter(a => !a.startsWith('--im')),
      '--import',
      new URL('../local/desktop/hook.ts', import.meta.url).href,
      main,
      'hello',
    ],
    {
      env: { ...process.env, VITEST: '', DESKTOP_HEADLESS: '1', ORVANEL_USER_DATA: app.userData },
      stdio: 'ignore',
    },
  )
  expect(await new Promise(done => second.on('exit', done))).toBe(0)
  await expect.poll(() => invoke('seen')).toContain('second hello')
})

/** The processes of this test's own app: their command line contains its folder. */
function processes(): string[] {
  const [program, ...args] =
    process.platform === 'win32'
      ? ['powershell.exe', '-NoProfile', '-Command', '(Get-CimInstance Win32_Process).CommandLine']
      : ['ps', '-axww', '-o', 'args=']
  const lines = execFileSync(program!, args, { encoding: 'utf8' }).split('\n')
  return lines.filter(line => line.includes(app.userData))
}

test('a window can refuse to quit; stored data survives relaunch and kill, and no process is left', async () => {
  await (await app.window('main')).getByLabel('메모').fill('장보기')
  await invoke('unsaved', true)
  await app.run(({ app }) => app.quit())
  expect(await invoke('echo', 1)).toEqual([1])
  await invoke('unsaved', false)

  await app.run(({ app }) => {
    app.relaunch()
    app.quit()
  })
  await app.relaunched()
  await expect.poll(async () => (await app.window('main')).getByLabel('메모').inputValue()).toBe('장보기')

  expect(processes()).not.toEqual([])
  await app.kill()
  await expect.poll(processes).toEqual([])
  await app.start()
  await expect.poll(async () => (await app.window('main')).getByLabel('메모').inputValue()).toBe('장보기')
  expect(await app.quit()).toBe(0)
  expect(processes()).toEqual([])
})

test('a partition without "persist:" isn’t stored, and each has its own storage', async () => {
  const seen: string[] = []
  for (const PARTITION of ['login', 'login', 'persist:b']) {
    await using other = await App.launch(main, { userData: app.userData, env: { PARTITION } })
    const memo = (await other.window('main')).getByLabel('메모')
    seen.push(await memo.inputValue())
    await memo.fill('비밀')
  }
  expect(seen).toEqual(['', '', ''])
})
