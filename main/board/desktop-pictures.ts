import { type BrowserWindow, dialog, type NativeImage, nativeImage, type OpenDialogOptions } from 'electron'
import { t } from '#shared/language/translate.ts'
import { IMAGE_EXTENSIONS, type Pictures, type Thumbnail } from './pictures.ts'

/** Picture files by way of the system's own dialog and decoders. */
export const desktopPictures = (getWindow: () => BrowserWindow | null | undefined): Pictures => ({
  async choose() {
    const options: OpenDialogOptions = {
      title: t('board.chooseAVeskBackgroundImage'),
      properties: ['openFile'],
      filters: [{ name: t('board.images'), extensions: IMAGE_EXTENSIONS }],
    }
    const window = getWindow()
    const { canceled, filePaths } = await (window
      ? dialog.showOpenDialog(window, options)
      : dialog.showOpenDialog(options))
    return canceled ? null : (filePaths[0] ?? null)
  },

  async thumbnail(path, size) {
    return drawn(await nativeImage.createThumbnailFromPath(path, { width: size, height: size }))
  },
})

const drawn = (image: NativeImage): Thumbnail => ({
  ...image.getSize(),
  resized: (width, height) => drawn(image.resize({ width, height, quality: 'best' })),
  jpeg: quality => image.toJPEG(quality),
  png: () => image.toPNG(),
})
