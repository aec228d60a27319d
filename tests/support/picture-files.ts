import type { Page } from 'playwright-core'
import { ko } from '#shared/language/ko.ts'
import type { MessageKey } from '#shared/language/translate.ts'

export interface PictureFile {
  name: string
  mimeType: string
  buffer: Buffer
}

interface Drawing {
  width: number
  height: number
  type?: 'png' | 'jpeg' | 'webp'
  /** Adds noise, so that the file is as large as a photo's. */
  grain?: boolean
}

/** A picture drawn by the page: red on the left, blue on the right. */
export async function drawPicture(page: Page, name: string, drawing: Drawing): Promise<PictureFile> {
  const mimeType = `image/${drawing.type ?? 'png'}`
  const url = await page.evaluate(
    ({ width, height, grain, mimeType }) => {
      const canvas = Object.assign(document.createElement('canvas'), { width, height })
      const context = canvas.getContext('2d')!
      context.fillStyle = '#c02020'
      context.fillRect(0, 0, width, height)
      context.fillStyle = '#2020c0'
      context.fillRect(width / 2, 0, width, height)
      if (grain) {
        const pixels = context.getImageData(0, 0, width, height)
        for (let at = 1; at < pixels.data.length; at += 4) pixels.data[at] = Math.random() * 40
        context.putImageData(pixels, 0, 0)
      }
      return canvas.toDataURL(mimeType)
    },
    { ...drawing, mimeType },
  )
  return { name, mimeType, buffer: Buffer.from(url.split(',')[1]!, 'base64') }
}

/** The JPEG with Exif orientation 6: viewers turn it a quarter clockwise. */
export function takenSideways({ buffer, ...file }: PictureFile): PictureFile {
  const exif = 'ffe1 0022 457869660000 4d4d002a00000008 0001 0112 0003 00000001 00060000 00000000'
  const segment = Buffer.from(exif.replaceAll(' ', ''), 'hex')
  return { ...file, buffer: Buffer.concat([buffer.subarray(0, 2), segment, buffer.subarray(2)]) }
}

/** Adds pictures through the board's add menu and the file chooser. */
export async function choosePictures(
  page: Page,
  files: PictureFile[] | string[],
  texts: Record<MessageKey, unknown> = ko,
): Promise<void> {
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: String(texts['common.add']), exact: true }).click()
  await page.getByRole('menuitem', { name: String(texts['veskBoard.imageFromFile']), exact: true }).click()
  await (await chooser).setFiles(files)
}

/** The `DataTransfer` of a drop or a paste of these files. */
export const transferOf = (page: Page, files: PictureFile[]) =>
  page.evaluateHandle(
    files => {
      const transfer = new DataTransfer()
      for (const { name, type, base64 } of files) {
        transfer.items.add(new File([Uint8Array.fromBase64(base64)], name, { type }))
      }
      return transfer
    },
    files.map(({ name, mimeType, buffer }) => ({ name, type: mimeType, base64: buffer.toString('base64') })),
  )

/** Pastes the picture into the focused element. */
export async function pastePicture(page: Page, file: PictureFile): Promise<void> {
  await page.evaluate(
    clipboardData => {
      const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
      document.activeElement!.dispatchEvent(paste)
    },
    await transferOf(page, [file]),
  )
}
