import { type BrowserWindow, type NativeImage, nativeImage } from 'electron'
import { choose } from '#main/openers/pickers.ts'
import { t } from '#shared/language/translate.ts'
import { IMAGE_EXTENSIONS, type Pictures, type Thumbnail } from './pictures.ts'

/** Picture files through the system's own dialog and decoder. */
export const systemPictures = (getWindow: () => BrowserWindow | null): Pictures => ({
  choose: () =>
    choose(getWindow(), {
      title: t('board.chooseAVeskBackgroundImage'),
      properties: ['openFile'],
      filters: [{ name: t('board.images'), extensions: IMAGE_EXTENSIONS }],
    }),
  thumbnail: async (path, size) =>
    toThumbnail(await nativeImage.createThumbnailFromPath(path, { width: size, height: size })),
})

const toThumbnail = (image: NativeImage): Thumbnail => ({
  ...image.getSize(),
  resized: (width, height) => toThumbnail(image.resize({ width, height })),
  jpeg: quality => image.toJPEG(quality),
  png: () => image.toPNG(),
})
