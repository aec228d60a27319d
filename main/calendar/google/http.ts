import { refusal } from '#shared/language/refusal.ts'
import { fieldsOf, isRecord, isText } from '#shared/records/reading.ts'
import { CALENDAR_API, type Fetch, withTimeout } from './addresses.ts'
import type { GooglePage } from './types.ts'

/** Requests to the Google Calendar API with one account's token. */
export class GoogleHttp {
  private readonly auth: TokenSource
  private readonly fetch: Fetch

  constructor(auth: TokenSource, fetch: Fetch) {
    this.auth = auth
    this.fetch = fetch
  }

  /** Answers the JSON object, or nothing for a deletion. After a 401 it tries once more, with a refreshed token. */
  async request<Answer = void>(method: string, path: string, options: RequestOptions = {}): Promise<Answer> {
    options.signal?.throwIfAborted()
    let response = await this.send(method, path, options, await this.auth.accessToken())
    if (response.status === 401) {
      await response.body?.cancel()
      response = await this.send(method, path, options, await this.auth.accessToken(true))
    }
    const deletes = method === 'DELETE'
    if (deletes && response.status === 204) return undefined as Answer
    const answer = await response.json().catch(() => null)
    options.signal?.throwIfAborted()
    const { error } = fieldsOf(answer)
    // A proxy may answer in place of Google. An event, for example, is missing only when Google itself says so.
    if (!isRecord(response.ok ? !deletes && answer : error)) throw refusal('couldNotReachGoogle')
    if (!response.ok) throw toHttpError(response.status, fieldsOf(error))
    return answer as Answer
  }

  /** The items of a listing, page by page. Google may send an empty page that isn't the last. */
  async *pages<Item>(path: string, options: RequestOptions = {}): AsyncGenerator<Item[]> {
    let pageToken: string | undefined
    do {
      const query = { ...options.query, pageToken }
      const page = await this.request<GooglePage<Item>>('GET', path, { ...options, query })
      yield page.items ?? []
      pageToken = page.nextPageToken ?? undefined
    } while (pageToken)
  }

  async list<Item>(path: string, options?: RequestOptions): Promise<Item[]> {
    return (await Array.fromAsync(this.pages<Item>(path, options))).flat()
  }

  /** The first item that passes the test; later pages aren't read. */
  async find<Item>(
    path: string,
    options?: RequestOptions,
    test: (item: Item) => boolean = () => true,
  ): Promise<Item | undefined> {
    for await (const items of this.pages<Item>(path, options)) {
      const found = items.find(test)
      if (found) return found
    }
    return undefined
  }

  private send(method: string, path: string, options: RequestOptions, token: string): Promise<Response> {
    const { query, body, headers, signal } = options
    return this.fetch(`${CALENDAR_API}${path}${queryText(query)}`, {
      method,
      headers: {
        ...headers,
        authorization: `Bearer ${token}`,
        ...(body !== undefined && { 'content-type': 'application/json' }),
      },
      body: JSON.stringify(body),
      signal: withTimeout(signal),
    })
  }
}

export interface TokenSource {
  /** `force` asks for a new token even when the present one hasn't expired. */
  accessToken(force?: boolean): Promise<string>
}

export interface RequestOptions {
  /** Undefined values are left out; a list repeats its name. */
  query?: Record<string, string | number | boolean | string[] | undefined>
  body?: unknown
  headers?: Record<string, string>
  signal?: AbortSignal
}

export class HttpError extends Error {
  readonly status: number
  /** Google's own name for the refusal, such as `rateLimitExceeded`. */
  readonly reason: string | undefined

  constructor(status: number, message = `Google Calendar HTTP ${status}`, reason?: string) {
    super(message)
    this.status = status
    this.reason = reason
  }
}

export const hasStatus = (error: unknown, ...statuses: number[]): boolean =>
  error instanceof HttpError && statuses.includes(error.status)

function toHttpError(status: number, { message, errors }: Record<string, unknown>): HttpError {
  const { reason } = fieldsOf(Array.isArray(errors) && errors[0])
  return new HttpError(
    status,
    isText(message) && message ? message : undefined,
    isText(reason) ? reason : undefined,
  )
}

/** Google answers 429 for too many requests, and sometimes 403. */
export const isOverLimit = (error: unknown): boolean =>
  hasStatus(error, 429) ||
  (error instanceof HttpError && /^(userRateLimit|rateLimit|quota)Exceeded$/.test(error.reason ?? ''))

export function queryText(query: RequestOptions['query'] = {}): string {
  const params = new URLSearchParams()
  for (const [name, values] of Object.entries(query)) {
    for (const value of [values ?? []].flat()) params.append(name, String(value))
  }
  return params.size > 0 ? `?${params}` : ''
}
