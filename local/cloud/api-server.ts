import { randomBytes } from 'node:crypto'
import type { Account, Accounts } from './accounts.ts'
import type { AiRoutes } from './ai/ai-routes.ts'
import type { CalendarService } from './calendar-service.ts'
import { type Answer, type Call, fields, Refused, type Service } from './http.ts'
import { Images } from './images.ts'
import { PLANNER_TABLES } from './schema.ts'
import type { Store } from './store.ts'

/** A prepared deletion can be confirmed for a day; after a week it is forgotten. */
const CONFIRM_MS = 24 * 3600_000
const REMEMBER_MS = 7 * CONFIRM_MS

interface Deletion {
  receipt: string
  account_id: string
  created_at: number
  state: 'pending' | 'deleted'
}

/** The stand-in for the API server: everything that the app requests of it apart from the synced rows. */
export class ApiServer {
  readonly #store: Store
  readonly #accounts: Accounts
  readonly #images: Images
  readonly #ai: AiRoutes
  readonly #calendar: CalendarService

  constructor(store: Store, accounts: Accounts, images: Images, ai: AiRoutes, calendar: CalendarService) {
    this.#store = store
    this.#accounts = accounts
    this.#images = images
    this.#ai = ai
    this.#calendar = calendar
  }

  handle(call: Call): ReturnType<Service> {
    if (call.path.startsWith('/calendar/')) return this.#calendar.handle(call, this.#usable(call).id)
    if (call.path.startsWith('/ai/')) return this.#ai.handle(call, this.#usable(call).id)
    if (Images.serves(call.path)) return this.#images.handle(this.#usable(call).id, call)
    switch (`${call.method} ${call.path}`) {
      case 'POST /account/deletion/prepare':
        return this.#prepareDeletion(call)
      case 'POST /account/deletion/commit':
        return this.#commitDeletion(call)
    }
    throw new Refused(404, { error: 'Not found' })
  }

  #prepareDeletion(call: Call): Answer {
    const account = this.#signedIn(call)
    if (fields(call).confirm !== '계정 삭제')
      throw new Refused(400, { error: '계정 삭제를 입력해 확인하세요' })
    const receipt = randomBytes(32).toString('base64url')
    this.#store.transaction(() => {
      this.#store.run("DELETE FROM deletions WHERE account_id = ? AND state = 'pending'", account.id)
      this.#store.run(
        "INSERT INTO deletions (receipt, account_id, created_at, state) VALUES (?, ?, ?, 'pending')",
        receipt,
        account.id,
        Date.now(),
      )
    })
    return { status: 200, body: { receipt } }
  }

  #commitDeletion(call: Call): Answer {
    const deletion = this.#store.get<Deletion>(
      'SELECT * FROM deletions WHERE receipt = ? AND created_at > ?',
      /^Deletion (.+)$/.exec(call.headers.authorization ?? '')?.[1] ?? '',
      Date.now() - REMEMBER_MS,
    )
    if (!deletion) throw new Refused(404, { error: 'Not found' })
    if (deletion.state === 'pending') {
      if (!confirmable(deletion)) return { status: 200, body: { state: 'expired' } }
      this.#deleteAccount(deletion)
    }
    return { status: 200, body: { state: 'deleted' } }
  }

  #deleteAccount({ receipt, account_id }: Deletion) {
    this.#store.transaction(() => {
      for (const table of PLANNER_TABLES) {
        this.#store.run(`DELETE FROM ${table} WHERE user_id = ?`, account_id)
      }
      this.#store.run('DELETE FROM applied_transactions WHERE user_id = ?', account_id)
      this.#images.removeAccount(account_id)
      this.#ai.forget(account_id)
      this.#calendar.forget(account_id)
      this.#accounts.close(account_id)
      this.#store.run("UPDATE deletions SET state = 'deleted' WHERE receipt = ?", receipt)
    })
  }

  /** The signed-in account of a request; refuses once its deletion has begun. */
  #usable(call: Call): Account {
    const account = this.#signedIn(call)
    const deletion = this.#store.get<Deletion>(
      "SELECT * FROM deletions WHERE account_id = ? AND state = 'pending'",
      account.id,
    )
    if (deletion && confirmable(deletion)) throw new Refused(410, { error: 'The account is being deleted' })
    return account
  }

  #signedIn(call: Call): Account {
    const account = this.#accounts.of(call.headers.authorization)
    if (typeof account === 'string') {
      throw new Refused(401, { error: '오르바넬 계정에 다시 로그인하세요' })
    }
    if (account.closed) throw new Refused(410, { error: 'The account is closed' })
    return account
  }
}

const confirmable = ({ created_at }: Deletion) => created_at > Date.now() - CONFIRM_MS
