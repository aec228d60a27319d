import type { Clock } from '#main/clock.ts'
import { type AiDeps, isFinalRefusal, requestAi } from './request.ts'

const LIFETIME_MS = 10 * 60_000
const MAX_OFFERS = 16

/** An offer as the main process holds it between showing it for consent and sending it. */
export type Held<Offer> = Offer & {
  readonly owner: string
  expires: number
  /** It is being sent. */
  pending: boolean
  /** It was sent, and its answer may have been lost: asking again with its id costs nothing more. */
  unanswered: boolean
}

/**
 * The open offers of one feature, in memory only. An offer's ten minutes decide whether it may be sent for the first
 * time; then it stays until its answer has come, which has been paid for.
 */
export class Offers<Offer extends object> {
  private readonly clock: Clock
  private readonly held = new Map<string, Held<Offer>>()

  constructor(clock: Clock) {
    this.clock = clock
  }

  get full(): boolean {
    return this.held.size >= MAX_OFFERS
  }

  /** Replacing an offer keeps its key's place in the order of age. */
  hold(key: string, owner: string, offer: Offer, unanswered = false): Held<Offer> {
    const expires = this.clock.now().getTime() + LIFETIME_MS
    const held = { ...offer, owner, expires, pending: false, unanswered }
    this.held.set(key, held)
    return held
  }

  /** Gives an offer its ten minutes again. */
  renew(held: Held<Offer>): void {
    held.expires = this.clock.now().getTime() + LIFETIME_MS
  }

  get(key: string): Held<Offer> | undefined {
    return this.held.get(key)
  }

  /** The owner's offer, if it may be sent: it has time left, or is sent again. */
  live(key: string, owner: string): Held<Offer> | undefined {
    const held = this.held.get(key)
    if (held?.owner !== owner) return undefined
    return held.unanswered || this.clock.now().getTime() < held.expires ? held : undefined
  }

  drop(key: string): void {
    this.held.delete(key)
  }

  /** Drops what has expired or belongs to someone else. */
  dropStale(owner: string): void {
    for (const [key, { pending }] of this.held) if (!pending && !this.live(key, owner)) this.drop(key)
  }

  dropOldest(): void {
    const oldest = [...this.held].find(([, { pending }]) => !pending)
    if (oldest) this.drop(oldest[0])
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

/** Sends an offer's paid request, unless `check` refuses. */
export async function sendOffer(
  deps: AiDeps,
  held: Held<object>,
  path: string,
  body: object,
  check: () => Promise<unknown>,
): Promise<unknown> {
  const repeated = held.unanswered
  try {
    const answer = await requestAi(deps, path, body, async () => {
      await check()
      held.unanswered = true
    })
    held.unanswered = false
    return answer
  } catch (error) {
    if (isFinalRefusal(error, repeated)) held.unanswered = false
    throw error
  }
}
