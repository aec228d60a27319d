// The desk: an extra window for developers on Linux. It shows what is outside the app's windows: its tray and
// menus, its global shortcuts, its notifications, and the dialogs that wait for an answer.
import { app } from './app.ts'
import { startChromium } from './chromium.ts'
import { drawDesk, style } from './desk-page.ts'
import { waiting } from './dialog.ts'
import { Menu } from './menu.ts'
import { type Answer, desktop } from './outside.ts'
import { powerMonitor } from './system.ts'

/** The action of a button on the desk. */
export type Act =
  | { do: 'tray' | 'trayMenu' | 'notification'; at: number }
  | { do: 'press'; accelerator: string }
  | { do: 'power'; event: string }
  | { do: 'menu'; path: number[]; popped: boolean }
  | { do: 'answer'; answer: Answer | null }

export interface Entry {
  label: string
  path: number[]
  depth: number
  enabled: boolean
  marked: boolean
  acts: boolean
  /** Copy, quit, minimise and similar entries, which don't need the desk. */
  standard: boolean
}

export interface DeskState {
  trays: string[]
  popped: Entry[] | null
  menu: Entry[]
  shortcuts: string[]
  notifications: { title: string; body: string }[]
  asked: (typeof waiting)[number]['asked'] | null
}

export async function openDesk(): Promise<void> {
  const { context, desk } = await startChromium()
  const cdp = await context.newCDPSession(desk)
  const { windowId } = await cdp.send('Browser.getWindowForTarget')
  await cdp.send('Browser.setWindowBounds', {
    windowId,
    bounds: { left: 0, top: 0, width: 300, height: 560 },
  })
  await desk.setContent(`<!doctype html><title>Orvanel desk</title><style>${style}</style><main></main>`)
  await desk.exposeFunction('act', act)
  desk.on('close', () => app.quit()) // it opens all other windows

  const draw = async () => {
    desktop.dark = await desk.evaluate(() => matchMedia('(prefers-color-scheme: dark)').matches)
    await desk.evaluate(drawDesk, state())
  }
  setInterval(() => void draw().catch(() => {}), 250).unref()
}

const state = (): DeskState => ({
  trays: [...desktop.trays].map(tray => tray.getTitle() || tray.toolTip || 'Orvanel'),
  popped: desktop.menu && entries(desktop.menu),
  menu: entries(Menu.getApplicationMenu()).filter(entry => entry.acts && !entry.standard),
  shortcuts: [...desktop.shortcuts.keys()],
  notifications: desktop.notifications.map(({ title, body }) => ({ title, body })),
  asked: waiting[0]?.asked ?? null,
})

function entries(menu: Menu | null | undefined, above: number[] = []): Entry[] {
  return (menu?.items ?? []).flatMap((item, at) => {
    const path = [...above, at]
    const { label, enabled, checked: marked } = item
    const entry = {
      label: label.replace(/&(.)/g, '$1'),
      path,
      depth: above.length,
      enabled,
      marked,
      acts: item.acts,
      standard: !!item.role,
    }
    return [...(item.visible ? [entry] : []), ...entries(item.submenu, path)]
  })
}

function act(act: Act): void {
  if (act.do === 'tray') [...desktop.trays][act.at]?.press()
  else if (act.do === 'trayMenu') [...desktop.trays][act.at]?.emit('right-click', {})
  else if (act.do === 'notification') desktop.notifications.splice(act.at, 1)[0]?.emit('click', {})
  else if (act.do === 'press') desktop.press(act.accelerator)
  else if (act.do === 'power') powerMonitor.emit(act.event)
  else if (act.do === 'answer') waiting[0]?.answer(act.answer ?? undefined)
  else if (act.do === 'menu') {
    let menu = act.popped ? desktop.menu : Menu.getApplicationMenu()
    if (act.popped) menu?.closePopup()
    const [last, ...above] = act.path.reverse()
    for (const at of above.reverse()) menu = menu?.items[at]?.submenu ?? null
    if (last !== undefined) menu?.items[last]?.click()
  }
}
