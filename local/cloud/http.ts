import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Faults } from './faults.ts'

/** One request as the services see it: read whole, its path apart from its query. */
export interface Call {
  method: string
  path: string
  query: URLSearchParams
  headers: IncomingHttpHeaders
  body: Buffer
  /** For an answer that stays open; a service that takes it answers nothing else. */
  response: ServerResponse
}

export interface Answer {
  status: number
  body?: unknown
  headers?: Record<string, string>
}

export type Service = (call: Call) => Answer | 'streaming' | Promise<Answer | 'streaming'>

/** Thrown at the line that finds the fault; the body is the one the real service would send. */
export class Refused extends Error {
  readonly answer: Answer

  constructor(status: number, body: unknown, headers?: Record<string, string>) {
    super(`refused with ${status}`)
    this.answer = { status, body, ...(headers && { headers }) }
  }
}

export interface Listening {
  origin: string
  stop(): Promise<void>
}

/** Anybody on this machine can send something, so only callers with a key or a token may send much. */
const STRANGERS_LIMIT = 1024 ** 2
/** One upload is one transaction of any size; its text may not be longer than a string can be. */
const LIMIT = 500 * 1024 ** 2

/** Told of every call as it arrives; what it returns is told of the answer. */
export type Watcher = (call: Call) => (answer: Answer) => void

export interface ListenOptions {
  port: number
  faults: Faults
  watch?: Watcher
  /** Whether the headers show a caller that was given a key or a token. */
  knows?(headers: IncomingHttpHeaders): boolean
}

export async function listen(
  service: Service,
  { port, faults, watch, knows = () => false }: ListenOptions,
): Promise<Listening> {
  let origin = ''
  async function serve(request: IncomingMessage, response: ServerResponse) {
    if (faults.offline) return void response.destroy()
    if (faults.silent) return
    const refuse = (status: number) => send(response, { status, headers: { connection: 'close' } })
    // A page of another site can reach a port of this machine under a name of its own, but not this header.
    if (request.headers.host !== new URL(origin).host) return refuse(421)
    const url = URL.parse(request.url ?? '/', origin)
    if (!url) return refuse(400)
    const limit = knows(request.headers) ? LIMIT : STRANGERS_LIMIT
    const body = await bodyWithin(request, limit).catch(() => undefined)
    if (!body || faults.offline) return void response.destroy()

    const call: Call = {
      method: request.method ?? 'GET',
      path: url.pathname,
      query: url.searchParams,
      headers: request.headers,
      body,
      response,
    }
    const answered = watch?.(call)
    const fault = faults.take(call)
    await fault?.before?.()
    if (response.destroyed) return
    const answer = fault?.answer ?? (await answerOf(service, call))
    if (answer !== 'streaming') answered?.(answer)
    if (fault?.drop) response.destroy()
    else if (answer !== 'streaming') send(response, answer)
    fault?.done?.()
  }
  const server = createServer((request, response) =>
    serve(request, response).catch(error => {
      console.error('[local cloud]', error)
      response.destroy()
    }),
  )
  await new Promise<void>((done, fail) => {
    server.once('error', fail).listen(port, '127.0.0.1', done)
  })
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  return {
    origin,
    async stop() {
      const closed = new Promise(done => server.close(done))
      server.closeAllConnections()
      await closed
    },
  }
}

/** Nothing when it is longer: the connection is then cut. */
async function bodyWithin(request: IncomingMessage, limit: number): Promise<Buffer | undefined> {
  const chunks: Buffer[] = []
  let length = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    length += chunk.length
    if (length > limit) return undefined
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

/** The JSON of a body, or nothing when it isn't any. */
export function json(call: Call): unknown {
  try {
    return JSON.parse(call.body.toString())
  } catch {
    return undefined
  }
}

/** The members of a JSON object in a body; none when it holds anything else. */
export function fields(call: Call): Record<string, unknown> {
  const value = json(call)
  return value && typeof value === 'object' && !Array.isArray(value) ? { ...value } : {}
}

/** A browser names the site whose page sends a form; other programs name none. */
export const isFromAnotherSite = ({ headers }: Call) =>
  headers.origin !== undefined && headers.origin !== `http://${headers.host}`

/** Environment variables that keep requests to this machine away from a proxy, which some clients would use. */
export function withoutProxy(): Record<string, string> {
  const direct = [process.env.no_proxy ?? process.env.NO_PROXY, '127.0.0.1'].filter(Boolean).join(',')
  return { NO_PROXY: direct, no_proxy: direct }
}

async function answerOf(service: Service, call: Call): Promise<Answer | 'streaming'> {
  try {
    return await service(call)
  } catch (error) {
    if (error instanceof Refused) return error.answer
    console.error('[local cloud]', call.method, call.path, error)
    return { status: 500, body: { message: 'Internal server error' } }
  }
}

function send(response: ServerResponse, { status, body, headers }: Answer) {
  const raw = typeof body === 'string' || Buffer.isBuffer(body)
  response.writeHead(status, {
    ...(body !== undefined && !raw && { 'content-type': 'application/json; charset=utf-8' }),
    ...headers,
  })
  response.end(body === undefined || raw ? body : JSON.stringify(body))
}
