import type { SqliteKvRepo } from '#main/database/kv.ts'
import type { Transaction } from '#main/database/queryable.ts'
import { isNetworkPath } from '#main/vesks/path-lookup.ts'
import { isJpegUrl } from '#shared/ai/background.ts'
import { type RefusalName, refusal } from '#shared/language/refusal.ts'
import { DEFAULT_ROOM_APPEARANCE, type RoomAppearance } from '#shared/records/room-appearance.ts'
import { targetHere, type WorkspaceView } from '#shared/records/workspace.ts'
import { appearanceOf, type BoardLayout, identifier, layoutOf } from './board-layout.ts'
import { isImageFile, type Pictures, pictureWithin } from './pictures.ts'

export interface BoardStoreDeps {
  kv: SqliteKvRepo
  deviceId: string
  /** `WorkspaceService`, whose `get` refuses a missing vesk. */
  workspaces: { get(id: string): Promise<WorkspaceView> }
  transaction: Transaction
  pictures: Pictures
}

export interface Room {
  settings: RoomAppearance | null
  /** The vesk's own background picture, as a data URL. */
  image: string | null
}

const APPEARANCE = 'board-appearance:'
const BACKGROUND = 'board-background:'
const LAYOUT = 'board:'

const MAX_APPEARANCE_LENGTH = 1024
const MAX_LAYOUT_BYTES = 256 * 1024
const MAX_PREVIEW_BYTES = 8 * 1024 * 1024
/** Its data URL stays within `MAX_PREVIEW_BYTES`. */
const MAX_BACKGROUND_BYTES = 6 * 1024 * 1024 - 32

const BACKGROUND_SIZE = 2560
const PREVIEW_SIZE = 1200
const JPEG_QUALITY = 90
const JPEG_URL = 'data:image/jpeg;base64,'

/**
 * How each vesk's room looks on this device. Stored data that can't be read is never overwritten, since a
 * later version may read it.
 */
export class BoardStore {
  private readonly deps: BoardStoreDeps

  constructor(deps: BoardStoreDeps) {
    this.deps = deps
  }

  /** The layout an older version stored, or null. */
  async load(workspaceId: string): Promise<BoardLayout | null> {
    await this.workspace(workspaceId)
    const text = await this.deps.kv.get(LAYOUT + workspaceId)
    if (text === null) return null
    const fits = Buffer.byteLength(text) <= MAX_LAYOUT_BYTES
    return readStored(fits, () => layoutOf(JSON.parse(text)), 'couldNotReadTheSavedBoardLayoutTheExisting')
  }

  async appearance(workspaceId: string): Promise<Room> {
    await this.workspace(workspaceId)
    const settings = await this.deps.kv.get(APPEARANCE + workspaceId)
    const image = await this.deps.kv.get(BACKGROUND + workspaceId)
    return {
      settings:
        settings === null
          ? null
          : readStored(
              settings.length <= MAX_APPEARANCE_LENGTH,
              () => appearanceOf(JSON.parse(settings)),
              'couldNotReadTheSavedVeskViewSettingsThe',
            ),
      image:
        image === null
          ? null
          : readStored(isJpegUrl(image), () => image, 'couldNotReadTheSavedBackgroundImageTheExisting'),
    }
  }

  async saveAppearance(workspaceId: string, settings: RoomAppearance): Promise<void> {
    const appearance = appearanceOf(settings)
    await this.deps.transaction(async () => {
      const { image } = await this.appearance(workspaceId)
      if (appearance.background === 'custom' && !image) throw refusal('chooseABackgroundImageFirst')
      await this.setAppearance(workspaceId, appearance)
    })
  }

  /**
   * Lets the user choose the vesk's own background; null when they cancel. The room shows it only once the
   * appearance says so.
   */
  async pickBackground(workspaceId: string): Promise<string | null> {
    await this.appearance(workspaceId)
    const { pictures, transaction } = this.deps
    const path = await pictures.choose()
    if (path === null) return null
    if (!(await isImageFile(path))) throw refusal('chooseAPNGJPGWebPOrGIFImageUp')
    const picture = await pictureWithin(pictures, path, BACKGROUND_SIZE)
    if (!picture) throw refusal('couldNotReadThisImageChooseAnotherImage')
    const jpeg = picture.jpeg(JPEG_QUALITY)
    if (jpeg.length === 0 || jpeg.length > MAX_BACKGROUND_BYTES) {
      throw refusal('theBackgroundImageIsTooLargeChooseASmaller')
    }

    const image = JPEG_URL + jpeg.toString('base64')
    await transaction(async () => {
      await this.appearance(workspaceId)
      await this.deps.kv.set(BACKGROUND + workspaceId, image)
    })
    return image
  }

  /** Sets a background generated for this vesk; `image` is a JPEG data URL that has been checked. */
  applyGeneratedBackground(workspaceId: string, image: string): Promise<string> {
    return this.deps.transaction(async () => {
      const { settings } = await this.appearance(workspaceId)
      await this.deps.kv.set(BACKGROUND + workspaceId, image)
      await this.setAppearance(workspaceId, {
        ...(settings ?? DEFAULT_ROOM_APPEARANCE),
        background: 'custom',
      })
      return image
    })
  }

  /** A thumbnail of a picture file among the vesk's resources; null when there is none on this device. */
  async preview(workspaceId: string, resourceId: string): Promise<string | null> {
    identifier(resourceId)
    const { resources } = await this.workspace(workspaceId)
    const resource = resources.find(({ id }) => id === resourceId)
    if (resource?.kind !== 'file' || !resource.boundHere) return null
    const { target } = targetHere(resource)
    // A preview loads without a click, so it may contact a server only for a path that the user chose on this device.
    const chosenHere = resource.localTarget || resource.originDeviceId === this.deps.deviceId
    if (isNetworkPath(target) && !chosenHere) return null
    if (!(await isImageFile(target))) return null
    try {
      const png = (await pictureWithin(this.deps.pictures, target, PREVIEW_SIZE))?.png()
      if (!png || png.length === 0 || png.length > MAX_PREVIEW_BYTES) return null
      return `data:image/png;base64,${png.toString('base64')}`
    } catch {
      return null
    }
  }

  private async workspace(id: string): Promise<WorkspaceView> {
    return this.deps.workspaces.get(identifier(id))
  }

  private setAppearance(workspaceId: string, appearance: RoomAppearance): Promise<void> {
    const { background, shade, tasks, detail } = appearance
    return this.deps.kv.set(APPEARANCE + workspaceId, JSON.stringify({ background, shade, tasks, detail }))
  }
}

function readStored<Value>(valid: boolean, read: () => Value, unreadable: RefusalName): Value {
  if (!valid) throw refusal(unreadable)
  try {
    return read()
  } catch {
    throw refusal(unreadable)
  }
}
