import { isCutOff } from '#shared/images/cut-off.ts'
import {
  fitsVariant,
  imageBytesMatch,
  isImageMime,
  validatePreparedImage,
} from '#shared/images/image-checks.ts'
import { checkSize, readImageSize } from '#shared/images/image-size.ts'
import { t } from '#shared/language/translate.ts'
import type { PreparedImage } from '#shared/records/image-store.ts'
import type { CopiesAnswer } from './copies-worker.ts'
import { imageName } from './image-name.ts'

/** Checks a file and makes its two copies. Only a whole file whose header declares an acceptable size is decoded. */
export async function prepareImage(file: File, now: Date, clipboard = false): Promise<PreparedImage> {
  const mime = file.type
  if (!isImageMime(mime)) throw new Error(t('images.unsupported'))
  if (!fitsVariant(file.size, 'original')) throw new Error(t('images.originalSize'))
  const original = await readBytes(file)
  if (!imageBytesMatch(original, mime)) throw new Error(t('errors.imageSignature'))
  const declared = readImageSize(original, mime)
  if (!declared) throw new Error(t('images.decodeFailed'))
  checkSize(declared)
  if (isCutOff(original, mime)) throw new Error(t('images.decodeFailed'))

  const copies = await makeCopies(file)
  if ('problem' in copies) throw new Error(t(copies.problem))
  return validatePreparedImage({ name: imageName(file, now, clipboard), mime, original, ...copies })
}

/** Fails when the file was moved or changed while it waited in the queue. */
async function readBytes(file: File): Promise<Uint8Array> {
  try {
    return new Uint8Array(await file.arrayBuffer())
  } catch {
    throw new Error(t('images.decodeFailed'))
  }
}

/** Scaling a photo would block typing for a tenth of a second. Ending the worker also frees all that it decoded. */
async function makeCopies(file: File): Promise<CopiesAnswer> {
  const worker = new Worker(new URL('./copies-worker.ts', import.meta.url), { type: 'module' })
  try {
    return await new Promise(resolve => {
      worker.onmessage = ({ data }) => resolve(data)
      worker.onerror = () => resolve({ problem: 'images.decodeFailed' })
      worker.postMessage(file)
    })
  } finally {
    worker.terminate()
  }
}
