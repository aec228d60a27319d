import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http'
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

export async function listen(service: Service, port: number, faults: Faults): Promise<Listening> {
  let origin = ''
  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = []
    try {
      for await (const chunk of request) chunks.push(chunk)
    } catch {
      return
    }
    // A page of another site can reach a port of this machine under a name of its own, but not this header.
    if (request.headers.host !== new URL(origin).host) return send(response, { status: 421 })

    const url = new URL(request.url ?? '/', origin)
    const call: Call = {
      method: request.method ?? 'GET',
      path: url.pathname,
      query: url.searchParams,
      headers: request.headers,
      body: Buffer.concat(chunks),
      response,
    }
    const fault = faults.take(call.path)
    await fault?.before?.()
    if (response.destroyed) return
    const answer = fault?.answer ?? (await answerOf(service, call))
    if (fault?.drop) response.destroy()
    else if (answer !== 'streaming') send(response, answer)
    fault?.done?.()
  })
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
