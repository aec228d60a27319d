import { readFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { MessageChannel, type MessagePort, receiveMessageOnPort, Worker } from 'node:worker_threads'
import { paths } from './paths.ts'

export interface Size {
  width: number
  height: number
}

/** A picture and its target size; rendered only when its bytes are requested. */
export class NativeImage {
  readonly #source: Uint8Array
  readonly #size: Size
  /** The source already has this size, so its bytes can be used unchanged. */
  readonly #whole: boolean

  constructor(source: Uint8Array, size: Size, whole: boolean) {
    this.#source = source
    this.#size = size
    this.#whole = whole
  }

  isEmpty(): boolean {
    return this.#size.width === 0
  }
  getSize(): Size {
    return { ...this.#size }
  }
  getAspectRatio(): number {
    return this.isEmpty() ? 1 : this.#size.width / this.#size.height
  }

  resize({ width, height }: Partial<Size> & { quality?: 'good' | 'better' | 'best' }): NativeImage {
    const ratio = this.getAspectRatio()
    const size = {
      width: Math.round(width ?? (height ? height * ratio : this.#size.width)),
      height: Math.round(height ?? (width ? width / ratio : this.#size.height)),
    }
    return this.isEmpty() ? this : new NativeImage(this.#source, size, false)
  }

  toPNG(): Buffer {
    if (this.isEmpty()) return Buffer.alloc(0)
    if (this.#whole && isPng(this.#source)) return Buffer.from(this.#source)
    return Buffer.from(drawNow({ source: this.#source, ...this.#size, type: 'image/png' }).bytes)
  }
  /** `quality` from 0 to 100. */
  toJPEG(quality: number): Buffer {
    if (this.isEmpty()) return Buffer.alloc(0)
    const job = { source: this.#source, ...this.#size, type: 'image/jpeg', quality: quality / 100 }
    return Buffer.from(drawNow(job).bytes)
  }
  toDataURL(): string {
    return `data:image/png;base64,${this.toPNG().toString('base64')}`
  }
}

const empty = (): NativeImage => new NativeImage(new Uint8Array(), { width: 0, height: 0 }, true)

export const nativeImage = {
  createEmpty: empty,
  createFromPath(path: string): NativeImage {
    try {
      return nativeImage.createFromBuffer(readFileSync(path))
    } catch {
      return empty()
    }
  },
  /** Reads PNG and JPEG, as Electron does. */
  createFromBuffer(bytes: Buffer): NativeImage {
    const size = measure(bytes)
    return size ? new NativeImage(bytes, size, true) : empty()
  },
  createFromDataURL(url: string): NativeImage {
    return nativeImage.createFromBuffer(Buffer.from(url.split(',')[1] ?? '', 'base64'))
  },
  /** Reads whatever Chromium reads; the result fits into `size` and is never larger than the picture. */
  async createThumbnailFromPath(path: string, size: Size): Promise<NativeImage> {
    const source = await readFile(path)
    const drawn = await draw({ source, ...size, fit: true, type: 'image/png' })
    return new NativeImage(drawn.bytes, { width: drawn.width, height: drawn.height }, true)
  },
}

function isPng(bytes: Uint8Array): boolean {
  return Buffer.from(bytes.subarray(0, 4)).toString('latin1') === '\x89PNG'
}

/** The size in the header of a PNG or JPEG file. */
function measure(bytes: Buffer): Size | undefined {
  if (isPng(bytes) && bytes.length > 24) {
    return { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) }
  }
  if (bytes.length < 4 || bytes.readUInt16BE(0) !== 0xffd8) return undefined
  for (let at = 2; at + 9 < bytes.length; at += 2 + bytes.readUInt16BE(at + 2)) {
    const marker = bytes[at + 1]!
    const startsFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
    if (startsFrame) return { height: bytes.readUInt16BE(at + 5), width: bytes.readUInt16BE(at + 7) }
  }
  return undefined
}

export interface DrawJob extends Size {
  source: Uint8Array
  /** Width and height are a limit to fit into, not the size itself. */
  fit?: boolean
  type: string
  quality?: number
}
export interface Drawn extends Size {
  bytes: Uint8Array
  error?: string
}

// Electron renders synchronously, but a page can't: a worker with its own browser renders while this thread waits.
let worker: Worker | undefined

function start(job: DrawJob, done?: SharedArrayBuffer): MessagePort {
  if (!worker) {
    worker = new Worker(new URL('./images-worker.ts', import.meta.url), {
      workerData: { profile: join(paths.userData, 'chromium-images') },
      execArgv: [],
    })
    worker.unref()
  }
  const { port1, port2 } = new MessageChannel()
  worker.postMessage({ job, done, port: port2 }, [port2])
  return port1
}

async function draw(job: DrawJob): Promise<Drawn> {
  const port = start(job)
  return checked(await new Promise<Drawn>(resolve => port.once('message', resolve)))
}

function drawNow(job: DrawJob): Drawn {
  const done = new SharedArrayBuffer(4)
  const port = start(job, done)
  Atomics.wait(new Int32Array(done), 0, 0, 30_000)
  const drawn = receiveMessageOnPort(port)?.message as Drawn | undefined
  port.close()
  return checked(
    drawn ?? { bytes: new Uint8Array(), width: 0, height: 0, error: 'The picture was not drawn in time.' },
  )
}

function checked(drawn: Drawn): Drawn {
  if (drawn.error) throw new Error(drawn.error)
  return drawn
}
