import { type BrowserWindow, type NativeImage, nativeImage } from 'electron'
import { choose } from '#main/openers/pickers.ts'
import { t } from '#shared/language/translate.ts'
import type { Pictures, Thumbnail } from './pictures.ts'

const IMAGE_EXTENSIONS = ['png', 'jpg', 'jpeg', 'webp', 'gif']

/** Picture files through the system's own dialog and decoder. */
export const systemPictures = (getWindow: () => BrowserWindow | null): Pictures => ({
  choose: () =>
    choose(getWindow(), {
      title: t('board.chooseAVeskBackgroundImage'),
      properties: ['openFile'],
      filters: [{ name: t('board.images'), extensions: IMAGE_EXTENSIONS }],
    }),
  async thumbnail(path, size) {
    const image = await nativeImage.createThumbnailFromPath(path, { width: size, height: size })
    return image.isEmpty() ? null : toThumbnail(image)
  },
})

const toThumbnail = (image: NativeImage): Thumbnail => ({
  ...image.getSize(),
  resized: (width, height) => toThumbnail(image.resize({ width, height })),
  jpeg: quality => image.toJPEG(quality),
  png: () => image.toPNG(),
})
