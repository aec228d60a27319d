import { Menu, type MenuItemConstructorOptions, nativeImage, Tray } from 'electron'
import type { DeviceSetting } from '#main/device/settings.ts'
import { errorMessage } from '#shared/error-message.ts'
import { refusal } from '#shared/language/refusal.ts'
import { t } from '#shared/language/translate.ts'
import { translateError } from '#shared/language/translate-error.ts'
import type { TrayDisplay } from '#shared/records/device-settings.ts'
import type { RhythmRun } from '#shared/records/rhythm.ts'
import { recordingLabel, type Session } from '#shared/records/session.ts'
import { sessionTitle } from './title.ts'

export interface SessionTrayDeps {
  open(): void
  quit(): void
  display: DeviceSetting<TrayDisplay>
  iconPath: string
  workspaces(): Promise<{ id: string; name: string; groupId?: string }[]>
  /** Chooses the vesk for which a group session's time counts; answers the updated session. */
  allocate(sessionId: string, workspaceId: string | null): Promise<Session | null>
  platform?: NodeJS.Platform
}

/** The running session in the macOS menu bar, or behind the icon in the Windows notification area. */
export class SessionTray {
  private readonly deps: SessionTrayDeps
  private readonly onMac: boolean
  private readonly tray: Tray
  private session: Session | null = null
  private run: RhythmRun | null = null
  private timer: NodeJS.Timeout | undefined
  private choosing = false
  private destroyed = false

  constructor(deps: SessionTrayDeps) {
    this.deps = deps
    this.onMac = (deps.platform ?? process.platform) === 'darwin'
    this.tray = new Tray(this.onMac ? nativeImage.createEmpty() : windowsIcon(deps.iconPath))
    if (this.onMac) this.tray.setIgnoreDoubleClickEvents(true)
    // On macOS, a window that is brought forward on a tray's `click` gets no Hangul input; on `mouse-down` it does.
    if (this.onMac) this.tray.on('mouse-down', () => this.session?.groupId || deps.open())
    this.tray.on('click', () => {
      if (this.session?.groupId) this.showMenu()
      else if (!this.onMac) deps.open()
    })
    this.tray.on('right-click', () => this.showMenu())
    this.setSession(null)
  }

  show(session: Session | null, run: RhythmRun | null): void {
    this.run = run
    this.setSession(session)
  }

  private setSession(session: Session | null): void {
    if (this.destroyed) return
    this.session = session
    clearInterval(this.timer)
    this.paint()
    if (session) this.timer = setInterval(() => this.paint(), 1_000)
  }

  /** `error`: the reason why the last choice failed. */
  async showMenu(error?: string): Promise<void> {
    if (this.choosing || this.destroyed) return
    this.choosing = true
    const { session } = this
    try {
      const targets = session?.groupId ? await this.recordingTargets(session) : []
      if (this.destroyed || this.session?.id !== session?.id) return
      const complaint: MenuItemConstructorOptions[] = error
        ? [{ label: translateError(error), enabled: false }, { type: 'separator' }]
        : []
      this.popUp([...complaint, ...targets, this.displayMenu(), { type: 'separator' }])
    } catch (failure) {
      console.error('[orvanel] 기록할 베스크 메뉴를 열지 못했습니다:', failure)
      this.popUp([{ label: t('sessionTray.couldNotLoadTheVeskToRecord'), enabled: false }])
    } finally {
      this.choosing = false
    }
  }

  destroy(): void {
    if (this.destroyed) return
    this.destroyed = true
    clearInterval(this.timer)
    this.tray.destroy()
  }

  private paint(): void {
    const { session, run, tray } = this
    const title = session && sessionTitle(session, run, this.deps.display.get(), Date.now())
    const hint = session?.groupId
      ? t('sessionTray.clickToChooseAVeskToRecord')
      : t('sessionTray.clickToReturn')
    if (this.onMac) tray.setTitle(title ?? t('common.orvanel'), { fontType: 'monospacedDigit' })
    if (!session) tray.setToolTip(t('sessionTray.openOrvanel'))
    else if (this.onMac) tray.setToolTip(`${t('common.orvanel')} · ${recordingLabel(session)}\n${hint}`)
    else tray.setToolTip(`${title}\n${hint}`)
  }

  private popUp(items: MenuItemConstructorOptions[]): void {
    const open = { label: t('sessionTray.openOrvanel'), click: () => this.deps.open() }
    // On Windows, the app keeps running behind its icon when its window is closed.
    const exit = this.onMac ? [] : [{ label: t('menu.exit'), click: () => this.deps.quit() }]
    // Menus interpret a single "&" in a vesk's name as the mark of an access key.
    const entries = items.map(item =>
      item.label ? { ...item, label: item.label.replaceAll('&', '&&') } : item,
    )
    this.tray.popUpContextMenu(Menu.buildFromTemplate([...entries, open, ...exit]))
  }

  /** The group itself and its vesks, with the current one checked. */
  private async recordingTargets(session: Session): Promise<MenuItemConstructorOptions[]> {
    const members = (await this.deps.workspaces()).filter(({ groupId }) => groupId === session.groupId)
    const current = session.segments?.at(-1)?.workspaceId ?? null
    const target = (id: string | null, label: string): MenuItemConstructorOptions => ({
      label,
      type: 'radio',
      checked: id === current,
      click: () => this.allocate(session.id, id),
    })
    return [
      { label: recordingLabel(session), enabled: false },
      { type: 'separator' },
      target(null, t('sessionTray.recordOnly', { workspaceName: session.workspaceName })),
      ...members.map(({ id, name }) => target(id, name)),
      { type: 'separator' },
    ]
  }

  private async allocate(sessionId: string, workspaceId: string | null): Promise<void> {
    try {
      const session = await this.deps.allocate(sessionId, workspaceId)
      if (this.session?.id === sessionId) this.setSession(session)
    } catch (error) {
      await this.showMenu(errorMessage(error))
    }
  }

  private displayMenu(): MenuItemConstructorOptions {
    const { display } = this.deps
    const choice = (value: TrayDisplay, label: string): MenuItemConstructorOptions => ({
      label,
      type: 'radio',
      checked: display.get() === value,
      click: () => {
        try {
          display.set(value)
          this.paint()
        } catch (error) {
          this.showMenu(errorMessage(error))
        }
      },
    })
    return {
      label: t('sessionTray.display'),
      submenu: [
        choice('session', t('sessionTray.sessionTime')),
        choice('rhythm', t('common.rhythm')),
        choice('both', t('sessionTray.both')),
      ],
    }
  }
}

function windowsIcon(path: string) {
  const icon = nativeImage.createFromPath(path)
  if (icon.isEmpty()) throw refusal('trayIcon')
  return icon.resize({ width: 16, height: 16 })
}
