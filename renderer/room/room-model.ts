import { t } from '#shared/language/translate.ts'
import { DEFAULT_ROOM_APPEARANCE, type RoomAppearance } from '#shared/records/room-appearance.ts'
import { SerialQueue } from '#shared/serial-queue.ts'
import type { OrvanelApi } from '#window-api/api.ts'
import type { Flush } from '../navigation/checks.ts'
import { failureText } from '../ui/ipc-error.ts'
import { Model } from '../ui/model.ts'

export interface RoomState {
  settings: RoomAppearance
  /** The stored settings. Null until they are read; then nothing is written, so that unreadable ones are kept. */
  saved: RoomAppearance | null
  /** The vesk's own picture, as a data URL. */
  image: string | null
  error: string | null
  /** A picture is being chosen or applied. */
  picking: boolean
}

interface RoomHost {
  removed: boolean
  canLeaveItem: Flush
  /** Stores in the current visit where items open. */
  rememberDetail: (detail: RoomAppearance['detail']) => void
}

interface RoomApi {
  board: Pick<OrvanelApi['board'], 'appearance' | 'saveAppearance' | 'pickBackground'>
  backgroundAi: Pick<OrvanelApi['backgroundAi'], 'apply'>
}

/** The stored state when the room was last left. Still valid, since only this window changes it. */
export type KnownRoom = Pick<RoomState, 'saved' | 'image'>

/** The model of a vesk's room: its appearance on this device, and the writes that store it. */
export class RoomModel extends Model<RoomState> {
  host!: RoomHost
  readonly #api: RoomApi
  readonly #workspaceId: string
  readonly #writes = new SerialQueue()
  #picking: Promise<unknown> | null = null

  constructor(api: RoomApi, workspaceId: string, { saved, image }: KnownRoom = { saved: null, image: null }) {
    const settings = saved ?? DEFAULT_ROOM_APPEARANCE
    super({ settings, saved, image, error: null, picking: false })
    this.#api = api
    this.#workspaceId = workspaceId
  }

  /** Whether the appearance may be changed now. */
  get #open(): boolean {
    return this.state.saved !== null && !this.host.removed && !this.#picking
  }

  async load(): Promise<void> {
    if (this.state.saved) return
    try {
      const { settings, image } = await this.#api.board.appearance(this.#workspaceId)
      const saved = settings ?? DEFAULT_ROOM_APPEARANCE
      this.set({ settings: saved, saved, image, error: null })
    } catch (failure) {
      this.set({ error: failureText(failure) })
    }
  }

  /** Shows a change without storing it, as while a slider is dragged. */
  show(patch: Partial<RoomAppearance>): void {
    this.set({ settings: { ...this.state.settings, ...patch, tasks: 'lists' } })
  }

  readonly change = async (patch: Partial<RoomAppearance>): Promise<void> => {
    if (!this.#open) return
    if (patch.detail) {
      if (!(await this.host.canLeaveItem()) || !this.#open) return
      this.host.rememberDetail(patch.detail)
    }
    this.show(patch)
    await this.save()
  }

  /** Stores the current appearance. Returns whether that succeeded. */
  readonly save = (): Promise<boolean> => {
    const { settings } = this.state
    return this.#writes.run(() => this.#write(settings))
  }

  async #write(settings: RoomAppearance): Promise<boolean> {
    const { saved } = this.state
    if (!saved || this.host.removed) return true
    try {
      if (!same(settings, saved)) {
        await this.#api.board.saveAppearance(this.#workspaceId, settings)
        this.set({ saved: settings })
      }
      this.set({ error: null })
      return true
    } catch (failure) {
      this.set({ error: failureText(failure) })
      return false
    }
  }

  /** Waits for picking and writes in progress, then stores the current appearance. Returns whether it is stored. */
  readonly flush = async (): Promise<boolean> => {
    await this.#picking?.catch(() => {})
    await this.#writes.idle()
    return this.save()
  }

  /** Restores the stored appearance, so that one that can't be saved doesn't block leaving. */
  readonly discard = (): void => {
    const { saved } = this.state
    if (saved) this.set({ settings: saved, error: null })
  }

  /** Opens the file dialog for the user's own picture, and applies it. */
  readonly pick = async (): Promise<void> => {
    if (!this.#open) return
    await this.#whilePicking(async () => {
      const image = await this.#api.board.pickBackground(this.#workspaceId)
      if (image === null || this.host.removed) return
      this.set({ image })
      this.show({ background: 'custom' })
      await this.save()
    }).catch(failure => this.set({ error: failureText(failure) }))
  }

  /** Makes the generated picture this vesk's background. Throws if that fails. */
  readonly applyGenerated = async (): Promise<void> => {
    if (!this.#open) throw new Error(t('veskRoom.finishChangingTheBackgroundBeforeTryingAgain'))
    await this.#whilePicking(async () => {
      if (!(await this.save())) throw new Error(t('veskRoom.saveTheCurrentBackgroundSettingsFirst'))
      const image = await this.#api.backgroundAi.apply(this.#workspaceId)
      if (this.host.removed) return
      this.set({ image })
      this.show({ background: 'custom' })
      // The main process has stored this appearance together with the picture.
      this.set({ saved: this.state.settings })
    })
  }

  #whilePicking(work: () => Promise<void>): Promise<void> {
    this.set({ picking: true })
    const picking = work().finally(() => {
      this.#picking = null
      this.set({ picking: false })
    })
    this.#picking = picking
    return picking
  }
}

/** The unsaved appearance with the stored one, for a draft; null if there is none. */
export const unsavedLook = ({ settings, saved }: RoomState) =>
  saved && !same(settings, saved) ? { settings, seen: saved } : null

const same = (a: RoomAppearance, b: RoomAppearance) =>
  a.background === b.background && a.shade === b.shade && a.tasks === b.tasks && a.detail === b.detail
