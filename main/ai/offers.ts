import type { Clock } from '#main/clock.ts'
import type { Queryable } from '#main/database/queryable.ts'
import { type AiDeps, isFinalRefusal, requestAi } from './request.ts'

const LIFETIME_MS = 10 * 60_000
const MAX_OFFERS = 16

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
}

/** A paid request: what is asked, the id under which the server charges it once, and the price agreed to. */
interface PaidRequest {
  id: string
  quote: string
  input: object
  taskId?: string | null
}

/**
 * The open offers of one feature, in memory only. An offer can be sent for the first time within ten minutes;
 * after that, it stays until its answer has come, which has been paid for.
 */
export class Offers<Offer extends object> {
  private readonly deps: OfferDeps
  private readonly held = new Map<string, Held<Offer>>()

  constructor(deps: OfferDeps) {
    this.deps = deps
  }

  get full(): boolean {
    return this.held.size >= MAX_OFFERS
  }

  /** Replacing an offer keeps its position in the order of age. */
  hold(key: string, owner: string, offer: Offer): void {
    const expires = this.now() + LIFETIME_MS
    this.held.set(key, { ...offer, owner, expires, pending: false, unanswered: false })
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

  /**
   * Sends an offer's paid request. `check` may refuse to send it, and refuse the answer. After a lost answer, the offer
   * can be sent again: its request still has the same id, so it is charged once.
   */
  async send(
    held: Held<Offer>,
    path: string,
    request: PaidRequest,
    check: () => Promise<unknown>,
  ): Promise<unknown> {
    const repeated = held.unanswered
    try {
      const answer = await requestAi(this.deps, path, request, async () => {
        await check()
        held.unanswered = true
      })
      await check()
      held.unanswered = false
      return answer
    } catch (error) {
      if (isFinalRefusal(error, repeated)) held.unanswered = false
      throw error
    }
  }

  private now(): number {
    return this.deps.clock.now().getTime()
  }
}

/** Marks an offer as being sent until `send` has settled. */
export async function whilePending<Result>(held: Held<object>, send: () => Promise<Result>): Promise<Result> {
  held.pending = true
  try {
    return await send()
  } finally {
    held.pending = false
  }
}
