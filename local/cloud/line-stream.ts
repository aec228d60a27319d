import type { ServerResponse } from 'node:http'
import { bson } from './bson.ts'

const BINARY = 'application/vnd.powersync.bson-stream'

/** A streamed answer, one value at a time: as BSON if the client accepts it, else as lines of JSON. */
export class LineStream {
  readonly #response: ServerResponse
  readonly #encode: (value: object) => string | Buffer

  constructor(response: ServerResponse, accept = '') {
    const binary = accept.includes(BINARY)
    this.#response = response
    this.#encode = binary ? bson : value => `${JSON.stringify(value)}\n`
    response.writeHead(200, {
      'content-type': binary ? BINARY : 'application/x-ndjson',
      'x-accel-buffering': 'no',
    })
  }

  get closed(): boolean {
    return this.#response.closed || this.#response.writableEnded
  }

  onClose(listener: () => void) {
    this.#response.on('close', listener)
  }

  /** Resolves when the client can receive more. */
  async write(value: object) {
    const response = this.#response
    if (this.closed || response.write(this.#encode(value))) return
    await new Promise<void>(done => {
      const settle = () => {
        response.off('drain', settle).off('close', settle)
        done()
      }
      response.on('drain', settle).on('close', settle)
    })
  }

  end(value: object) {
    this.#response.end(this.#encode(value))
  }

  /** Closes the connection without a last line. */
  cut() {
    this.#response.destroy()
  }
}
