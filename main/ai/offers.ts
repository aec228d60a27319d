import type { Clock } from '#main/clock.ts'
import { SqliteKvRepo } from '#main/database/kv.ts'
import type { Queryable } from '#main/database/queryable.ts'
import { sha256Hex } from '#shared/body/hash.ts'
import type { AiUsage } from '#shared/records/ai.ts'
import { type AiDeps, isFinalRefusal, requestAi } from './request.ts'

const LIFETIME_MS = 10 * 60_000
const MAX_OFFERS = 16
const UNANSWERED = 'ai-unanswered:'
/** Bounded, in case the server has stored a failure under an id, and would repeat it for ever. */
const REPEATED_FOR_MS = 24 * 3600_000

export interface OfferDeps extends AiDeps {
  db: Queryable
  clock: Clock
}

/** An offer, held in the main process from showing it for consent until its answer has come. */
export type Held<Offer> = Offer & {
  readonly owner: string
  expires: number
  /** The request is running. */
  pending: boolean
  /** It was sent, and its answer may have been lost. */
  unanswered: boolean
  /** Its panel was closed while the request was running, and won't show the answer. */
  abandoned: boolean
}

interface Asked {
  input: object
  taskId?: string | null
}

/** A paid request: what is asked, the id under which the server charges it once, and the price agreed to. */
interface PaidRequest extends Asked {
  id: string
  quote: string
}

/** A request whose answer the user hasn't got, as it is stored, with the time at which it was first sent. */
interface Unanswered {
  id: string
  at: number
}

/**
 * The open offers of one feature, in memory only. An offer can be sent for the first time within ten minutes;
 * after that, it stays until its answer has come, which has been paid for. The ids of requests whose answers the user
 * hasn't got are stored, so they outlast their offers and the app.
 */
export class Offers<Offer extends object> {
  private readonly deps: OfferDeps
  private readonly kv: SqliteKvRepo
  private readonly held = new Map<string, Held<Offer>>()

  constructor(deps: OfferDeps) {
    this.deps = deps
    this.kv = new SqliteKvRepo(deps.db)
  }

  get full(): boolean {
    return this.held.size >= MAX_OFFERS
  }

  /** Replacing an offer keeps its position in the order of age. */
  hold(key: string, owner: string, offer: Offer): void {
    const expires = this.now() + LIFETIME_MS
    this.held.set(key, { ...offer, owner, expires, pending: false, unanswered: false, abandoned: false })
  }

  /** Restarts an offer's ten minutes. */
  renew(held: Held<Offer>): void {
    held.expires = this.now() + LIFETIME_MS
  }

  get(key: string): Held<Offer> | undefined {
    return this.held.get(key)
  }

  /** The owner's offer, if it may be sent: it hasn't expired, or is being repeated. */
  live(key: string, owner: string): Held<Offer> | undefined {
    const held = this.held.get(key)
    if (held?.owner !== owner) return undefined
    return held.unanswered || this.now() < held.expires ? held : undefined
  }

  drop(key: string): void {
    this.held.delete(key)
  }

  /** Removes expired offers and those of other users. */
  dropStale(owner: string): void {
    for (const [key, { pending }] of this.held) if (!pending && !this.live(key, owner)) this.drop(key)
  }

  dropOldest(): void {
    const oldest = [...this.held].find(([, { pending }]) => !pending)
    if (oldest) this.drop(oldest[0])
  }

  /** Adds to an offer's usage whether the same was asked before without the user getting an answer. */
  async markRepeat(usage: AiUsage, owner: string, path: string, asked: Asked): Promise<AiUsage> {
    const earlier = await this.earlierId(keyOf(owner, path, asked))
    return earlier === null ? usage : { ...usage, unanswered: true }
  }

  /**
   * Sends an offer's paid request. `check` may refuse to send it, and refuse the answer. What was asked before without
   * the user getting an answer, even from another offer or before a restart, is asked again under the same id, so that
   * it is charged once.
   */
  async send(
    held: Held<Offer>,
    path: string,
    request: PaidRequest,
    check: () => Promise<unknown>,
  ): Promise<unknown> {
    const key = keyOf(held.owner, path, request)
    const earlier = await this.earlierId(key)
    const id = earlier ?? request.id
    const settle = async () => {
      await this.kv.del(key)
      held.unanswered = false
    }
    try {
      const answer = await requestAi(this.deps, path, { ...request, id }, async () => {
        await check()
        if (!earlier) await this.kv.set(key, JSON.stringify({ id, at: this.now() } satisfies Unanswered))
        held.unanswered = true
      })
      await check()
      if (!held.abandoned) await settle()
      return answer
    } catch (error) {
      if (isFinalRefusal(error, earlier !== null)) await settle()
      throw error
    }
  }

  private async earlierId(key: string): Promise<string | null> {
    const stored = await this.kv.get(key)
    if (stored === null) return null
    const { id, at }: Unanswered = JSON.parse(stored)
    return this.now() - at < REPEATED_FOR_MS ? id : null
  }

  private now(): number {
    return this.deps.clock.now().getTime()
  }
}

/** Marks an offer as being sent until `send` has settled. */
export async function whilePending<Result>(held: Held<object>, send: () => Promise<Result>): Promise<Result> {
  held.pending = true
  held.abandoned = false
  try {
    return await send()
  } finally {
    held.pending = false
  }
}

/** The stored key of a question. It contains only a hash: what is asked is never stored. */
const keyOf = (owner: string, path: string, { input, taskId = null }: Asked): string =>
  UNANSWERED + sha256Hex(JSON.stringify([owner, path, input, taskId]))
