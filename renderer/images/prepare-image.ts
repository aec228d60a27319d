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
import type { Problem, WorkerAnswers, WorkerRequest } from './copies-worker.ts'
import { imageName } from './image-name.ts'

/** Checks a file and makes its two copies. Decodes it only if it is complete and its header has an acceptable size. */
export async function prepareImage(file: File, now: Date, clipboard = false): Promise<PreparedImage> {
  const mime = file.type
  if (!isImageMime(mime)) throw new Error(t('images.unsupported'))
  if (!fitsVariant(file.size, 'original')) throw new Error(t('images.originalSize'))

  // Bundled as a classic script. A new worker for each picture, since terminating it frees the decoded pixels.
  const worker = new Worker(new URL('./copies-worker.ts', import.meta.url))
  try {
    const { original } = await ask(worker, 'read', file)
    checkBeforeDecoding(original, mime)
    const copies = await ask(worker, 'copy', file)
    return validatePreparedImage({ name: imageName(file, now, clipboard), mime, original, ...copies })
  } finally {
    worker.terminate()
  }
}

function checkBeforeDecoding(original: Uint8Array, mime: string): void {
  if (!imageBytesMatch(original, mime)) throw new Error(t('errors.imageSignature'))
  const declared = readImageSize(original, mime)
  if (!declared) throw new Error(t('images.decodeFailed'))
  checkSize(declared)
  if (isCutOff(original, mime)) throw new Error(t('images.decodeFailed'))
}

async function ask<Task extends keyof WorkerAnswers>(worker: Worker, task: Task, file: File) {
  const answer = await new Promise<WorkerAnswers[Task] | Problem>(resolve => {
    worker.onmessage = ({ data }) => resolve(data)
    worker.onerror = () => resolve({ problem: 'images.decodeFailed' })
    worker.postMessage({ task, file } satisfies WorkerRequest)
  })
  if ('problem' in answer) throw new Error(t(answer.problem))
  return answer
}
