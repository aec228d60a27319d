// Finds and starts the one Chromium that shows all windows of the app.
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { BrowserContext, CDPSession, Page } from 'playwright-core'
import { paths } from './paths.ts'

/** No window is visible: for tests, and for machines without a display. */
export const headless =
  process.env.DESKTOP_HEADLESS === '1' ||
  Boolean(process.env.VITEST) ||
  (process.platform === 'linux' && !process.env.DISPLAY)
/**
 * Renders headless windows like a real display with this pixel ratio, with scrollbars. For pictures and layout tests.
 */
export const displayScale = (headless && Number(process.env.DESKTOP_DISPLAY_SCALE)) || undefined
export const screenSize = { width: 1920, height: 1080 }
/** Set by the `lang` switch of the command line before the first window opens. */
export const locale = { name: 'en-US' }

export interface Pane {
  page: Page
  cdp: CDPSession
  windowId: number
}

let started: Promise<{ context: BrowserContext; desk: Page }> | undefined

/** The browser's first window, the desk, opens all others: only pop-ups of an --app window have no address bar. */
export function startChromium(): Promise<{ context: BrowserContext; desk: Page }> {
  started ??= launch()
  return started
}

export async function stopChromium(): Promise<void> {
  const { context } = (await started?.catch(() => undefined)) ?? {}
  await context
    ?.browser()
    ?.unbind()
    .catch(() => {})
  await context?.close().catch(() => {})
}

let count = 0
/** Opens a new window, identified by its first address. */
export async function openPane(bounds: {
  width: number
  height: number
  x: number
  y: number
}): Promise<Pane> {
  const { context, desk } = await startChromium()
  count += 1
  const url = `about:blank#${count}`
  const features = `noopener,popup,width=${bounds.width},height=${bounds.height},left=${bounds.x},top=${bounds.y}`
  const [page] = await Promise.all([
    context.waitForEvent('page', candidate => candidate.url() === url),
    desk.evaluate(([url, features]) => void window.open(url, '_blank', features), [url, features] as const),
  ])
  const cdp = await context.newCDPSession(page)
  const { windowId } = await cdp.send('Browser.getWindowForTarget')
  return { page, cdp, windowId }
}

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']
const ELSEWHERE = [
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
  ...[process.env.ProgramFiles, process.env['ProgramFiles(x86)'], process.env.LOCALAPPDATA].flatMap(folder =>
    folder
      ? ['Google/Chrome/Application/chrome.exe', 'Microsoft/Edge/Application/msedge.exe'].map(program =>
          join(folder, program),
        )
      : [],
  ),
]

/** The path of Chromium, Chrome or Edge, or undefined if there is none; CHROMIUM sets another path. */
export function findChromium(): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter)
  const candidates = [
    process.env.CHROMIUM ?? '',
    ...folders.flatMap(folder => NAMES.map(name => join(folder, name))),
    ...ELSEWHERE,
  ]
  return candidates.find(path => path && existsSync(path))
}

async function launch() {
  const executablePath = findChromium()
  if (!executablePath)
    throw new Error('Orvanel needs Chromium to show its windows here: install the package "chromium".')
  const profile = join(paths.userData, 'chromium')
  const preferences = join(profile, 'Default/Preferences')
  if (!existsSync(preferences)) {
    mkdirSync(join(profile, 'Default'), { recursive: true })
    // Without this, Chromium offers to translate every Korean page.
    writeFileSync(
      preferences,
      JSON.stringify({ translate: { enabled: false }, browser: { custom_chrome_frame: false } }),
    )
  }
  const { chromium } = await import('playwright-core')
  const context = await chromium.launchPersistentContext(profile, {
    executablePath,
    headless,
    viewport: null,
    // Playwright accepts a pixel ratio only together with a viewport; each window then sets its own size.
    ...(displayScale && {
      viewport: screenSize,
      deviceScaleFactor: displayScale,
      ignoreDefaultArgs: ['--hide-scrollbars'],
    }),
    locale: locale.name,
    colorScheme: null,
    acceptDownloads: true,
    chromiumSandbox: process.getuid?.() !== 0,
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
    args: [
      '--app=data:text/html,<title>Orvanel desk</title>',
      '--test-type',
      `--screen-info={${screenSize.width}x${screenSize.height}}`,
    ],
  })
  // Closes browser windows that the user opened without the app.
  context.on('page', page => {
    if (!/^about:blank#\d+$/.test(page.url())) void page.close()
  })
  const desk = context.pages()[0]!
  if (!headless) {
    const real = () => ({ width: screen.availWidth, height: screen.availHeight })
    Object.assign(screenSize, await desk.evaluate(real))
  }
  return { context, desk }
}
