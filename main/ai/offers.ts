import type { Clock } from '#main/clock.ts'
import { sha256Hex } from '#shared/body/hash.ts'
import { type AiDeps, isFinalRefusal, requestAi } from './request.ts'

const LIFETIME_MS = 10 * 60_000
const MAX_OFFERS = 16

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
  private readonly clock: Clock
  private readonly held = new Map<string, Held<Offer>>()
  /** The ids of requests whose answers the user hasn't got, by what they ask. They outlast their offers. */
  private readonly unseen = new Map<string, string>()

  constructor(clock: Clock) {
    this.clock = clock
  }

  get full(): boolean {
    return this.held.size >= MAX_OFFERS
  }

  /** Replacing an offer keeps its position in the order of age. */
  hold(key: string, owner: string, offer: Offer): void {
    const expires = this.clock.now().getTime() + LIFETIME_MS
    this.held.set(key, { ...offer, owner, expires, pending: false, unanswered: false })
  }

  /** Restarts an offer's ten minutes. */
  renew(held: Held<Offer>): void {
    held.expires = this.clock.now().getTime() + LIFETIME_MS
  }

  get(key: string): Held<Offer> | undefined {
    return this.held.get(key)
  }

  /** The owner's offer, if it may be sent: it hasn't expired, or is being repeated. */
  live(key: string, owner: string): Held<Offer> | undefined {
    const held = this.held.get(key)
    if (held?.owner !== owner) return undefined
    return held.unanswered || this.clock.now().getTime() < held.expires ? held : undefined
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
   * Sends an offer's paid request, unless `check` refuses. What was asked before without the user getting an answer,
   * even from another offer, is asked again under the same id, so that it is charged once.
   */
  async send(
    deps: AiDeps,
    held: Held<Offer>,
    path: string,
    request: PaidRequest,
    check: () => Promise<unknown>,
  ): Promise<unknown> {
    const { id, quote, ...asked } = request
    const question = sha256Hex(JSON.stringify([held.owner, path, asked]))
    const earlier = this.unseen.get(question)
    const settle = () => {
      held.unanswered = false
      this.unseen.delete(question)
    }
    try {
      const answer = await requestAi(deps, path, { ...request, id: earlier ?? id }, async () => {
        await check()
        held.unanswered = true
        this.unseen.set(question, earlier ?? id)
      })
      // The offer no longer exists: its window was closed while the server worked.
      if ([...this.held.values()].includes(held)) settle()
      return answer
    } catch (error) {
      if (isFinalRefusal(error, earlier !== undefined)) settle()
      throw error
    }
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
