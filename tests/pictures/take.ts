// npm run pictures [name …]: takes screenshots of the app's screens, light and dark and at 2×, into
// pictures/. Every file beside this one that exports `pictures` adds to them; entry.ts shows how. If it also
// exports `signedIn`, the app starts with an account's data open.
import { mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { calendarServer } from '#local/calendar-server/calendar-server.ts'
import { type Cloud, startCloud } from '#local/cloud/cloud.ts'
import { type Google, startGoogle } from '#local/google/google.ts'
import { type App, startApp } from '../support/app.ts'
import { signIn } from '../support/sign-in.ts'
import { tempFolder } from '../support/temp-folder.ts'

/** Opens a screen and answers its window. The pictures of one file are taken in order, in one app. */
export type Picture = (app: App, google: Google, cloud: Cloud) => Promise<Page>

const wanted = process.argv.slice(2)
const folder = join(import.meta.dirname, '../../pictures')
mkdirSync(folder, { recursive: true })

/** The close, minimise and zoom buttons that macOS draws over the window's upper left corner. */
const windowButtons = `html::after {
  content: ""; position: fixed; left: 18px; top: 20px; width: 60px; height: 12px; pointer-events: none; z-index: 99;
  background: radial-gradient(circle at 6px, light-dark(#29251d2e, #eee8db33) 5.5px, #0000 6px) 0 0 / 20px 12px;
}`

interface Pictures {
  pictures?: Record<string, Picture>
  signedIn?: boolean
}

for (const file of readdirSync(import.meta.dirname).filter(file => file !== 'take.ts')) {
  const { pictures = {}, signedIn = false } = (await import(`./${file}`)) as Pictures
  const chosen = Object.entries(pictures).filter(([name]) => !wanted.length || wanted.includes(name))
  if (!chosen.length) continue
  using data = tempFolder()
  await using google = await startGoogle()
  const cloud = await startCloud({ folder: join(data.path, 'cloud'), calendar: calendarServer(google) })
  const app = await startApp({
    userData: join(data.path, 'app'),
    env: { ...cloud.environment, ...google.environment, DESKTOP_DISPLAY_SCALE: '2' },
  })
  try {
    if (signedIn) await signIn(app, cloud, 'jiwoo@example.com', '한지우')
    for (const [name, show] of chosen) {
      const window = await show(app, google, cloud)
      for (const scheme of ['light', 'dark']) await take(app, window, `${name}-${scheme}`)
    }
  } finally {
    await app.close()
    await cloud.stop()
  }
}

async function take(app: App, window: Page, name: string): Promise<void> {
  const dark = name.endsWith('-dark')
  await app.run(({ desktop }, dark) => {
    desktop.dark = dark
  }, dark)
  await window.waitForFunction(dark => matchMedia('(prefers-color-scheme: dark)').matches === dark, dark)
  if (new URL(window.url()).hash === '') await window.addStyleTag({ content: windowButtons })
  await window.evaluate(async () => {
    await document.fonts.ready
    // A transition inside a closed section never ends by itself, nor does a scroll-driven animation.
    for (const animation of document.getAnimations())
      if (animation instanceof CSSTransition) animation.finish()
    const timed = document.getAnimations().filter(({ timeline }) => timeline === document.timeline)
    await Promise.all(timed.map(animation => animation.finished.catch(() => {})))
    await new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))
  })
  await window.screenshot({ path: join(folder, `${name}.png`) })
  console.log(`pictures/${name}.png`)
}
