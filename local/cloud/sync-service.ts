import { setImmediate as breathe } from 'node:timers/promises'
import type { Accounts } from './accounts.ts'
import { type Answer, type Call, fields, json, Refused } from './http.ts'
import { LineStream } from './line-stream.ts'
import { type Bucket, bucketName, replicate } from './replication.ts'
import { STREAMS } from './schema.ts'
import type { Store } from './store.ts'
import { bearer, type Claims, isClaims, readToken } from './tokens.ts'

/** The delay until a commit reaches the devices; a device's own write checkpoint takes a little longer. */
const ROWS_MS = 30
const WRITE_CHECKPOINT_MS = 100

const KEEPALIVE_MS = 20_000
const RETRY_MS = 1000
const LEEWAY_S = 60
const MAX_LIFETIME_S = 86_400
const LINE_OPERATIONS = 1000
const LINE_BYTES = 1_000_000

interface Operation {
  op_id: number
  op: 'PUT' | 'REMOVE' | 'MOVE'
  table_name: string | null
  row_id: string | null
  checksum: number
  data: string | null
}

/** A connected device. `after` is its position in each bucket, `announced` the last checkpoint that it was sent. */
interface Listener {
  stream: LineStream
  claims: Claims
  clientId: string
  streams: { name: string; subscriptions: object[] }[]
  after: Map<string, number>
  announced: Map<string, number>
  writeCheckpoint: number
  wake(): void
}

interface Checkpoint {
  lastOpId: number
  buckets: (Bucket & { subscriptions: object[] })[]
  writeCheckpoint: number
}

/** The sync service: each device keeps a stream open, on which it gets every change of its account's rows. */
export class SyncService {
  readonly #store: Store
  readonly #accounts: Accounts
  readonly #listeners = new Set<Listener>()
  readonly #timers = new Set<NodeJS.Timeout>()
  #rowsDue = false
  #failing = false

  constructor(store: Store, accounts: Accounts) {
    this.#store = store
    this.#accounts = accounts
    // Changes committed and checkpoints requested just before the cloud was killed.
    replicate(store)
    store.run('UPDATE write_checkpoints SET reached = asked')
    store.onCommit(() => this.#carryRows())
  }

  handle(call: Call): Answer | 'streaming' {
    const known = ['POST /sync/stream', 'GET /write-checkpoint2.json', 'POST /sync/checkpoint-request']
    if (!known.includes(`${call.method} ${call.path}`)) throw unknownPath(call)
    const claims = this.#claims(call)
    if (call.path === '/sync/stream') return this.#open(call, claims)
    if (call.path === '/write-checkpoint2.json') {
      const asked = this.#askCheckpoint(claims.sub, call.query.get('client_id') ?? '')
      return { status: 200, body: { data: { write_checkpoint: String(asked) } } }
    }
    const { client_id: clientId, checkpoint_request_id: id } = fields(call)
    if (typeof clientId !== 'string') throw invalid(" must have required property 'client_id'")
    if (!(Number(id) >= 1)) throw invalid('Expected checkpoint_request_id between 1 and 9223372036854775807')
    const asked = this.#askCheckpoint(claims.sub, clientId, Number(id))
    return { status: 200, body: { data: { checkpoint_request_id: String(asked) } } }
  }

  /** Closes every stream without a last line, like a service that crashes. */
  stop() {
    for (const timer of this.#timers) clearTimeout(timer)
    for (const { stream } of this.#listeners) stream.cut()
  }

  #claims(call: Call): Claims {
    const token = bearer(call.headers.authorization)
    if (!token) throw denied('PSYNC_S2106', 'Authentication required')
    const claims = readToken(token, this.#store.secret)
    if (claims === 'malformed') {
      throw denied('PSYNC_S2101', 'Token is not a well-formed JWT. Check the token format.')
    }
    if (claims === 'forged') {
      throw denied(
        'PSYNC_S2101',
        'Could not find an appropriate key in the keystore. The key is missing or no key matched the token KID',
      )
    }
    if (!isClaims(claims)) {
      const code = claims.missing === 'aud' ? 'PSYNC_S2105' : 'PSYNC_S2101'
      throw denied(code, `JWT payload is missing a required claim "${claims.missing}"`)
    }
    if (claims.aud !== 'authenticated') {
      throw denied('PSYNC_S2105', `Unexpected "aud" claim value: "${claims.aud}"`)
    }
    if (claims.exp - claims.iat > MAX_LIFETIME_S) {
      const lifetime = claims.exp - claims.iat
      throw denied('PSYNC_S2104', `Token must expire in a maximum of 86400 seconds, got ${lifetime}s`)
    }
    const recalled = Number(claims.issued_ms) <= (this.#accounts.get(claims.sub)?.tokens_valid_from ?? 0)
    if (recalled || expiresIn(claims) < -LEEWAY_S) throw denied('PSYNC_S2103', 'JWT has expired')
    return claims
  }

  #carryRows() {
    if (this.#rowsDue) return
    this.#rowsDue = true
    this.#later(ROWS_MS, () => {
      this.#rowsDue = false
      this.#replicate()
    })
  }

  /** The number is answered immediately, but appears in a checkpoint only after all earlier changes. */
  #askCheckpoint(userId: string, clientId: string, atLeast = 0): number {
    const { asked } = this.#store.get<{ asked: number }>(
      `INSERT INTO write_checkpoints (user_id, client_id, asked) VALUES (?, ?, max(1, ?))
       ON CONFLICT DO UPDATE SET asked = max(asked + (? = 0), excluded.asked) RETURNING asked`,
      userId,
      clientId,
      atLeast,
      atLeast,
    )!
    this.#later(WRITE_CHECKPOINT_MS, () => {
      this.#replicate()
      this.#store.run(
        'UPDATE write_checkpoints SET reached = max(reached, ?) WHERE user_id = ? AND client_id = ?',
        asked,
        userId,
        clientId,
      )
      this.#wakeAll()
    })
    return asked
  }

  #replicate() {
    replicate(this.#store)
    this.#wakeAll()
  }

  #wakeAll() {
    for (const listener of this.#listeners) listener.wake()
  }

  /** Retries for as long as necessary: devices wait for the result, and the disk may be full. */
  #later(ms: number, work: () => void) {
    const timer = setTimeout(() => {
      this.#timers.delete(timer)
      try {
        work()
        this.#failing = false
      } catch (error) {
        if (!this.#failing) console.error('[local cloud] sync will go on later:', error)
        this.#failing = true
        this.#later(RETRY_MS, work)
      }
    }, ms)
    this.#timers.add(timer)
  }

  #open(call: Call, claims: Claims): 'streaming' {
    const request = call.body.length ? json(call) : {}
    if (request === undefined) {
      const description = "Body is not valid JSON but content-type is set to 'application/json'"
      throw refused(400, 'FST_ERR_CTP_INVALID_JSON_BODY', description, { name: 'FastifyError' })
    }
    const { buckets = [], client_id: clientId = '', streams } = Object(request)
    if (!Array.isArray(buckets)) throw invalid('/buckets: type must be array')

    const stream = new LineStream(call.response, call.headers.accept)
    if (expiresIn(claims) <= 0) {
      stream.end({ token_expires_in: 0 })
      return 'streaming'
    }
    const listener: Listener = {
      stream,
      claims,
      clientId,
      streams: streamsOf(streams),
      after: new Map(buckets.map(({ name, after }) => [name, Number(after)])),
      announced: new Map(),
      writeCheckpoint: 0,
      wake() {},
    }
    this.#listeners.add(listener)
    const keepalive = setInterval(() => {
      void stream.write({ token_expires_in: Math.max(0, expiresIn(claims)) })
    }, KEEPALIVE_MS)
    const expiry = setTimeout(
      () => stream.end({ token_expires_in: 0 }),
      Math.min(expiresIn(claims) * 1000, 2 ** 31 - 1),
    )
    stream.onClose(() => {
      clearInterval(keepalive)
      clearTimeout(expiry)
      this.#listeners.delete(listener)
      listener.wake()
    })
    this.#serve(listener).catch(error => {
      console.error('[local cloud] sync stream:', error)
      stream.cut()
    })
    return 'streaming'
  }

  async #serve(listener: Listener) {
    const { stream } = listener
    for (let first = true; !stream.closed; ) {
      const woken = new Promise<void>(wake => {
        listener.wake = wake
      })
      const checkpoint = this.#checkpoint(listener)
      const announcement = announce(listener, checkpoint, first)
      if (!announcement) {
        await woken
        continue
      }
      first = false
      await stream.write(announcement)
      if (await this.#sendRows(listener, checkpoint)) {
        await stream.write({ checkpoint_complete: { last_op_id: String(checkpoint.lastOpId) } })
      }
    }
  }

  #checkpoint({ claims, clientId, streams }: Listener): Checkpoint {
    const head = this.#store.get<{ id: number }>(
      "SELECT coalesce((SELECT seq FROM sqlite_sequence WHERE name = 'operations'), 0) AS id",
    )!
    const written = this.#store.get<{ reached: number }>(
      'SELECT reached FROM write_checkpoints WHERE user_id = ? AND client_id = ?',
      claims.sub,
      clientId,
    )
    return {
      lastOpId: head.id,
      writeCheckpoint: written?.reached ?? 0,
      buckets: streams.map(({ name, subscriptions }) => ({
        ...this.#bucket(bucketName(name, claims.sub)),
        subscriptions,
      })),
    }
  }

  #bucket(name: string): Bucket {
    const found = this.#store.get<Bucket>(
      'SELECT name, last_op_id, count, checksum FROM buckets WHERE name = ?',
      name,
    )
    return found ?? { name, last_op_id: 0, count: 0, checksum: 0 }
  }

  /** False when a newer change replaced the checkpoint, which is then never completed. */
  async #sendRows({ stream, after }: Listener, { buckets }: Checkpoint): Promise<boolean> {
    for (const bucket of buckets) {
      for (let from = after.get(bucket.name) ?? 0; from < bucket.last_op_id; ) {
        if (stream.closed) return false
        if (buckets.some(({ name, last_op_id }) => this.#bucket(name).last_op_id !== last_op_id)) return false
        const operations = this.#operations(bucket.name, from)
        const next = operations.at(-1)!.op_id
        after.set(bucket.name, next)
        await stream.write({
          data: {
            bucket: bucket.name,
            after: String(from),
            has_more: next < bucket.last_op_id,
            data: operations.map(lineOperation),
            next_after: String(next),
          },
        })
        from = next
        if (from < bucket.last_op_id) await breathe()
      }
    }
    return true
  }

  #operations(bucket: string, after: number): Operation[] {
    const operations = this.#store.all<Operation>(
      `SELECT op_id, op, table_name, row_id, checksum, data FROM operations
        WHERE bucket = ? AND op_id > ? ORDER BY op_id LIMIT ${LINE_OPERATIONS}`,
      bucket,
      after,
    )
    let bytes = 0
    const end = operations.findIndex(({ data }) => {
      bytes += data?.length ?? 0
      return bytes > LINE_BYTES
    })
    return end < 0 ? operations : operations.slice(0, Math.max(1, end))
  }
}

/** The streams that a client gets; unknown ones are silently left out. */
function streamsOf(request: { include_defaults?: boolean; subscriptions?: { stream: string }[] } = {}) {
  const defaults = request.include_defaults !== false
  const streams = STREAMS.map(name => ({
    name: name as string,
    subscriptions: (request.subscriptions ?? []).flatMap(({ stream }, sub): object[] =>
      stream === name ? [{ sub }] : [],
    ),
  })).filter(({ subscriptions }) => defaults || subscriptions.length)
  if (defaults)
    for (const [index, { subscriptions }] of streams.entries()) subscriptions.unshift({ default: index })
  return streams
}

/** The line that begins a checkpoint, or undefined if the client already has all of it. */
function announce(listener: Listener, { lastOpId, buckets, writeCheckpoint }: Checkpoint, first: boolean) {
  const { announced, after, streams } = listener
  const news = buckets.filter(({ name, last_op_id }) => first || announced.get(name) !== last_op_id)
  const unsent = buckets.some(({ name, last_op_id }) => (after.get(name) ?? 0) < last_op_id)
  if (!news.length && !unsent && writeCheckpoint === listener.writeCheckpoint) return null

  for (const { name, last_op_id } of buckets) announced.set(name, last_op_id)
  listener.writeCheckpoint = writeCheckpoint
  const common = {
    last_op_id: String(lastOpId),
    ...(writeCheckpoint && { write_checkpoint: String(writeCheckpoint) }),
  }
  const described = news.map(({ name, checksum, count, subscriptions }) => ({
    bucket: name,
    checksum: checksum | 0,
    count,
    priority: 3,
    subscriptions,
  }))
  if (!first) return { checkpoint_diff: { ...common, removed_buckets: [], updated_buckets: described } }
  return {
    checkpoint: {
      ...common,
      buckets: described,
      streams: streams.map(({ name }) => ({ name, is_default: true, errors: [] })),
    },
  }
}

function lineOperation({ op_id, op, table_name, row_id, checksum, data }: Operation) {
  if (op === 'MOVE') return { op_id: String(op_id), op, checksum }
  return {
    op_id: String(op_id),
    op,
    object_type: table_name,
    object_id: row_id,
    checksum,
    subkey: `${table_name}/${row_id}`,
    data,
  }
}

const expiresIn = (claims: Claims) => Math.floor(claims.exp - Date.now() / 1000)

const refused = (status: number, code: string, description: string, more: object) =>
  new Refused(status, { error: { code, status, description, ...more } })

const denied = (code: string, description: string) =>
  refused(401, code, description, { name: 'AuthorizationError' })

const invalid = (detail: string) =>
  refused(400, 'PSYNC_S2001', 'Validation failed', {
    details: JSON.stringify([detail]),
    name: 'ValidationError',
  })

const unknownPath = ({ method, path }: Call) =>
  refused(404, 'PSYNC_S2002', 'The path does not exist on this server', {
    details: `The path ${method} "${path}" does not exist on this server`,
    severity: 'info',
    name: 'RouteNotFound',
  })
