// Reads a picture's file and makes its two copies. In a worker, since that would block typing.
import { fitsVariant, sizeProblem } from '#shared/images/image-checks.ts'
import type { PreparedImage } from '#shared/records/image-store.ts'

/** The worker's tasks, with the type of each answer. */
export interface WorkerAnswers {
  read: Pick<PreparedImage, 'original'>
  copy: Pick<PreparedImage, 'width' | 'height' | 'display' | 'thumb'>
}

export interface WorkerRequest {
  task: keyof WorkerAnswers
  file: Blob
}

/** A message key: the worker doesn't know the UI language. */
export interface Problem {
  problem: `images.${'decodeFailed' | 'dimensions' | 'pixels' | 'copySize'}`
}

const LONG_EDGE = { display: 2560, thumb: 1024 }
/** The second is used if the first gives too large a file. */
const QUALITIES = [0.85, 0.7]

self.onmessage = async ({ data: { task, file } }: MessageEvent<WorkerRequest>) => {
  const work = task === 'read' ? read(file) : copiesOf(file)
  const answer = await work.catch((): Problem => ({ problem: 'images.decodeFailed' }))
  // Transferred instead of copied.
  const transfer = Object.values(answer).flatMap(value => (value instanceof Uint8Array ? [value.buffer] : []))
  self.postMessage(answer, { transfer })
}

/** Fails when the file was moved or changed while it waited in the queue. */
async function read(file: Blob): Promise<WorkerAnswers['read']> {
  return { original: new Uint8Array(await file.arrayBuffer()) }
}

async function copiesOf(file: Blob): Promise<WorkerAnswers['copy'] | Problem> {
  const bitmap = await createImageBitmap(file, { imageOrientation: 'from-image' })
  try {
    const problem = sizeProblem(bitmap)
    if (problem) return { problem }
    const display = await copyOf(bitmap, 'display')
    const thumb = display && (await copyOf(bitmap, 'thumb'))
    if (!display || !thumb) return { problem: 'images.copySize' }
    return { width: bitmap.width, height: bitmap.height, display, thumb }
  } finally {
    bitmap.close()
  }
}

/** Null when the copy doesn't fit its byte limit. */
async function copyOf(bitmap: ImageBitmap, variant: keyof typeof LONG_EDGE): Promise<Uint8Array | null> {
  const scale = Math.min(1, LONG_EDGE[variant] / Math.max(bitmap.width, bitmap.height))
  const scaled = (side: number) => Math.max(1, Math.round(side * scale))
  const canvas = new OffscreenCanvas(scaled(bitmap.width), scaled(bitmap.height))
  // Avoids the GPU: the pixels are read back at once, and the window needs the GPU.
  const context = canvas.getContext('2d', { willReadFrequently: true })
  if (!context) throw new Error('No 2D context')
  context.imageSmoothingQuality = 'high'
  context.drawImage(bitmap, 0, 0, canvas.width, canvas.height)

  for (const quality of QUALITIES) {
    const copy = await canvas.convertToBlob({ type: 'image/webp', quality })
    if (copy.type === 'image/webp' && fitsVariant(copy.size, variant)) {
      return new Uint8Array(await copy.arrayBuffer())
    }
  }
  return null
}
