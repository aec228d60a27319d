import { createHash } from 'node:crypto'
import { type Answer, type Call, json, Refused } from '../http.ts'
import type { ServerClock } from '../server-clock.ts'
import type { Store } from '../store.ts'
import { type Charge, Credits } from './credits.ts'
import { check, members, text, uuid } from './input.ts'
import { chooseRoom, painting } from './paintings.ts'
import { classifyCapture, explainRecords, findTasks, selectTask } from './text-answers.ts'

const BACKGROUNDS = '/ai/backgrounds'
const PAINTING_MS = 2000
const KEPT_MS = 7 * 24 * 3600_000

const FEATURES = {
  [BACKGROUNDS]: { cost: 10, answer: chooseRoom },
  '/ai/resume/select': { cost: 1, answer: selectTask },
  '/ai/resume/explain': { cost: 2, answer: explainRecords },
  '/ai/note-tasks': { cost: 1, answer: findTasks },
  '/ai/capture-classification': { cost: 1, answer: classifyCapture },
}

export type AiFeature = keyof typeof FEATURES

export interface FeatureSettings {
  offered: boolean
  enabled: boolean
  reason: string | null
  cost: number
}

interface PaidRequest {
  id: string
  hash: string
  cost: number
  created_at: number
  state: 'pending' | 'succeeded' | 'failed'
  room: string
  error: string | null
}

/** The API server's routes under /ai/: each feature's usage, and its paid request. */
export class AiRoutes {
  readonly #store: Store
  readonly #clock: ServerClock
  readonly #credits: Credits
  readonly #settings = new Map<AiFeature, Partial<FeatureSettings>>()
  #holding = false

  constructor(store: Store, clock: ServerClock) {
    this.#store = store
    this.#clock = clock
    this.#credits = new Credits(store, clock)
  }

  handle(call: Call, accountId: string): Answer {
    const feature = call.path.replace(/\/usage$/, '')
    const asksUsage = feature !== call.path
    if (!isFeature(feature) || !this.#of(feature).offered || call.method !== (asksUsage ? 'GET' : 'POST')) {
      throw new Refused(404, { error: 'AI 기능을 준비 중입니다' })
    }
    const answer = this.#store.transaction(() => {
      this.#finishPaintings()
      return asksUsage ? this.#usage(accountId, feature) : this.#request(accountId, feature, json(call))
    })
    return { status: 200, body: answer }
  }

  forget(accountId: string) {
    this.#store.run('DELETE FROM ai_requests WHERE account_id = ?', accountId)
    this.#store.run('DELETE FROM ai_allowances WHERE account_id = ?', accountId)
  }

  setCredits(accountId: string, credits: { limit?: number; used?: number }) {
    this.#finishPaintings()
    this.#credits.set(accountId, credits)
  }

  charges(accountId: string): Charge[] {
    this.#finishPaintings()
    return this.#credits.charges(accountId)
  }

  setFeature(feature: AiFeature, settings: Partial<FeatureSettings>) {
    this.#settings.set(feature, settings)
  }

  holdBackgrounds(): (error?: string) => void {
    this.#holding = true
    return error => {
      this.#holding = false
      this.#store.run(
        "UPDATE ai_requests SET state = ?, error = ? WHERE state = 'pending'",
        error ? 'failed' : 'succeeded',
        error ?? null,
      )
    }
  }

  #of(feature: AiFeature): FeatureSettings {
    const { cost } = FEATURES[feature]
    return { offered: true, enabled: true, reason: null, cost, ...this.#settings.get(feature) }
  }

  #usage(accountId: string, feature: AiFeature) {
    const { enabled, reason, cost } = this.#of(feature)
    const balance = this.#credits.balance(accountId)
    const quote = hashOf([accountId, feature, cost, balance, this.#credits.month]).slice(0, 16)
    return {
      enabled,
      ...balance,
      cost,
      quote,
      resetsAt: this.#credits.resetsAt,
      reason: enabled ? null : reason,
    }
  }

  #request(accountId: string, feature: AiFeature, sent: unknown): unknown {
    const body = members(sent, ['id', 'quote', 'input', ...(feature.includes('/resume/') ? ['taskId'] : [])])
    const id = uuid(body.id)
    const quote = text(body.quote, 16)
    const taskId = body.taskId ?? null
    check(taskId === null || typeof taskId === 'string')
    const answer = FEATURES[feature].answer(body.input, taskId)
    const hash = hashOf([feature, body.input, taskId])

    // A repeated request is recognised before its quote is compared, since its own charge has changed the quote.
    if (!this.#find(accountId, id)) {
      const cost = this.#admit(accountId, feature, quote)
      const [state, room] = feature === BACKGROUNDS ? ['pending', String(answer)] : ['succeeded', null]
      this.#store.run(
        `INSERT INTO ai_requests (account_id, id, feature, hash, cost, month, created_at, state, room)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        ...[accountId, id, feature, hash, cost, this.#credits.month, this.#clock.now(), state, room],
      )
    }
    const request = this.#find(accountId, id)!
    if (request.hash !== hash)
      throw new Refused(409, { error: '같은 요청 번호로 다른 내용을 보낼 수 없습니다' })
    return feature === BACKGROUNDS ? this.#generation(request) : answer
  }

  /** The price of a new request; refuses if it can't be made. */
  #admit(accountId: string, feature: AiFeature, quote: string): number {
    const usage = this.#usage(accountId, feature)
    if (!usage.enabled) throw new Refused(403, { error: usage.reason ?? '현재 AI 요청을 사용할 수 없습니다' })
    if (quote !== usage.quote) {
      throw new Refused(409, { error: '차감 기준이 변경되었습니다. 사용량을 새로 확인하세요' })
    }
    if (usage.limit - usage.used - usage.reserved < usage.cost) {
      throw new Refused(402, { error: '이번 달 AI 크레딧이 부족합니다' })
    }
    return usage.cost
  }

  #generation({ id, state, cost, room, error, created_at }: PaidRequest) {
    if (created_at <= this.#clock.now() - KEPT_MS) {
      throw new Refused(410, { error: '보관 기간이 지난 배경입니다. 다시 만들어 주세요' })
    }
    return { id, state, cost, image: state === 'succeeded' ? painting(room, id) : null, error }
  }

  #find(accountId: string, id: string): PaidRequest | undefined {
    return this.#store.get<PaidRequest>(
      'SELECT * FROM ai_requests WHERE account_id = ? AND id = ?',
      accountId,
      id,
    )
  }

  #finishPaintings() {
    if (this.#holding) return
    this.#store.run(
      "UPDATE ai_requests SET state = 'succeeded' WHERE state = 'pending' AND created_at <= ?",
      this.#clock.now() - PAINTING_MS,
    )
  }
}

const isFeature = (path: string): path is AiFeature => Object.hasOwn(FEATURES, path)

const hashOf = (value: unknown) => createHash('sha256').update(JSON.stringify(value)).digest('hex')
