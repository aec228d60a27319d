import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Faults } from './faults.ts'

/** One request as the services get it: with its whole body, and its path without the query. */
export interface Call {
  method: string
  path: string
  query: URLSearchParams
  headers: IncomingHttpHeaders
  body: Buffer
  /** For a streamed answer; a service that uses it returns no other answer. */
  response: ServerResponse
}

export interface Answer {
  status: number
  body?: unknown
  headers?: Record<string, string>
}

export type Service = (call: Call) => Answer | 'streaming' | Promise<Answer | 'streaming'>

/** Thrown where the fault is found; the body is the one that the real service would send. */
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

/** Any program on this machine can send requests, so only callers with a token may send large ones. */
const STRANGERS_LIMIT = 1024 ** 2
/** An upload is one transaction of any size, but its text must fit into a string. */
const LIMIT = 500 * 1024 ** 2

/** Called for every request; the function that it returns is called with the answer. */
export type Watcher = (call: Call) => (answer: Answer) => void

export interface ListenOptions {
  port: number
  faults: Faults
  watch?: Watcher
  /** Whether the headers contain a valid token. */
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
    // Refuses another site's page that reaches this port under its own host name (DNS rebinding).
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
  // The client closes idle connections. If the server did, it could do so just as the next request arrives.
  server.keepAliveTimeout = 0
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

/** The body, or undefined if it is longer: the connection is then closed. */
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

/** The parsed JSON of a body, or undefined for invalid JSON. */
export function json(call: Call): unknown {
  try {
    return JSON.parse(call.body.toString())
  } catch {
    return undefined
  }
}

/** The fields of a JSON object in a body; none for any other value. */
export function fields(call: Call): Record<string, unknown> {
  const value = json(call)
  return value && typeof value === 'object' && !Array.isArray(value) ? { ...value } : {}
}

/** Browsers send an Origin header with a form; other programs send none. */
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
