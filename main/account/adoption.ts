import { existsSync, mkdirSync, readdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import type { Clock } from '#main/clock.ts'
import { openDatabase } from '#main/database/open-database.ts'
import type { Queryable } from '#main/database/queryable.ts'
import type { SqliteSessionRepo } from '#main/sessions/session-repository.ts'
import { errorMessage } from '#shared/error-message.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { AccountStatus, AdoptionResult, AdoptionState } from '#shared/records/account.ts'
import {
  ADOPTION_TABLES,
  type AdoptionTable,
  type RootRows,
  type Row,
  validateRootRows,
} from './adoption-rules.ts'

const BACKUP_NAME = /^orvanel-(\d{4})(\d\d)(\d\d)-\d{6}-adopted\.sqlite$/

export interface AdoptionDeps {
  /** The data from before the first sign-in. */
  rootDatabase: string
  backups: string
  db: Queryable
  deviceId: string
  sessions: Pick<SqliteSessionRepo, 'findActive'>
  account(): AccountStatus | null | undefined
  syncConfigured: boolean
  clock: Clock
  openRoot?: typeof openDatabase
}

/** Moves this device's data from before the first sign-in into the account, once and only when asked. */
export class LocalDataAdoption {
  private readonly deps: AdoptionDeps

  constructor(deps: AdoptionDeps) {
    this.deps = deps
  }

  async state(): Promise<AdoptionState> {
    const { account, syncConfigured, rootDatabase } = this.deps
    const adoptedAt = this.adoptedAt()
    if (account()?.state !== 'signed-in' || !syncConfigured || !existsSync(rootDatabase)) {
      return { offer: null, adoptedAt }
    }
    const offer = await this.withRoot(root =>
      root.getOptional<NonNullable<AdoptionState['offer']>>(
        `SELECT (SELECT count(*) FROM workspaces WHERE deleted_at IS NULL) AS workspaces,
                (SELECT count(*) FROM items WHERE deleted_at IS NULL) AS items,
                (SELECT count(*) FROM sessions WHERE status = 'completed') AS sessions`,
      ),
    )
    return { offer: offer && Object.values(offer).some(count => count > 0) ? offer : null, adoptedAt }
  }

  /** Inserts first and moves the old file last, so that a failure never loses data. */
  async adopt(): Promise<AdoptionResult> {
    const { account, syncConfigured, sessions, rootDatabase } = this.deps
    const status = account()
    if (status?.state !== 'signed-in') throw refusal('adoptionSignedOut')
    if (status.phase !== 'idle') throw refusal('adoptionBusy')
    if (!syncConfigured) throw refusal('adoptionWithoutSync')
    if (await sessions.findActive()) throw refusal('adoptionSessionHere')
    if (!existsSync(rootDatabase)) throw refusal('adoptionNothing')

    const { moved, total } = await this.withRoot(async root => {
      const rows = await readRoot(root)
      if (rows.sessions.some(session => session.status === 'active')) {
        throw refusal('adoptionSessionThere')
      }
      const total = Object.values(rows).flat().length
      if (!total) throw refusal('adoptionNothing')
      const refused = validateRootRows(rows)
      if (refused) throw new Error(refused)
      return { moved: await this.insert(rows), total }
    })
    const backup = this.retireRoot()
    const gained = Object.values(moved).reduce((sum, count) => sum + count, 0)
    return { moved, skipped: total - gained, backup }
  }

  private insert(rows: RootRows): Promise<Record<AdoptionTable, number>> {
    const { db, deviceId } = this.deps
    return db.transaction(async () => {
      const moved = { ...EMPTY_COUNTS }
      for (const table of ADOPTION_TABLES) {
        const before = await countRows(db, table)
        const { columns } = INSERTS[table]
        for (const row of rows[table]) {
          const own: Row = { ...row, origin_device_id: deviceId }
          await db.execute(
            insertSql(table),
            columns.map(column => own[column] ?? null),
          )
        }
        moved[table] = (await countRows(db, table)) - before
      }
      return moved
    })
  }

  private retireRoot(): string {
    const { backups, clock, rootDatabase } = this.deps
    const backup = join(backups, `orvanel-${localStamp(clock.now())}-adopted.sqlite`)
    try {
      mkdirSync(backups, { recursive: true, mode: 0o700 })
      for (const suffix of ['-wal', '-shm']) {
        if (existsSync(rootDatabase + suffix)) renameSync(rootDatabase + suffix, backup + suffix)
      }
      renameSync(rootDatabase, backup)
      return backup
    } catch (error) {
      throw refusal('adoptionFileKept', { reason: errorMessage(error) })
    }
  }

  private async withRoot<Result>(work: (root: Queryable) => Promise<Result>): Promise<Result> {
    const root = await (this.deps.openRoot ?? openDatabase)(this.deps.rootDatabase)
    try {
      return await work(root)
    } finally {
      await root.close()
    }
  }

  private adoptedAt(): string | null {
    let names: string[]
    try {
      names = readdirSync(this.deps.backups)
    } catch {
      return null
    }
    const newest = names
      .filter(name => BACKUP_NAME.test(name))
      .sort()
      .at(-1)
    return newest?.replace(BACKUP_NAME, '$1-$2-$3') ?? null
  }
}

async function readRoot(root: Queryable): Promise<RootRows> {
  const rows = {} as RootRows
  for (const table of ADOPTION_TABLES) rows[table] = await root.getAll(`SELECT * FROM ${table}`)
  return rows
}

async function countRows(db: Queryable, table: AdoptionTable): Promise<number> {
  return (await db.getOptional<{ n: number }>(`SELECT count(*) AS n FROM ${table}`))!.n
}

function localStamp(now: Date): string {
  const two = (value: number) => String(value).padStart(2, '0')
  const date = [now.getFullYear(), two(now.getMonth() + 1), two(now.getDate())].join('')
  return `${date}-${[now.getHours(), now.getMinutes(), now.getSeconds()].map(two).join('')}`
}

const EMPTY_COUNTS: Record<AdoptionTable, number> = {
  task_states: 0,
  tags: 0,
  images: 0,
  workspaces: 0,
  resources: 0,
  items: 0,
  task_views: 0,
  note_views: 0,
  task_sections: 0,
  vesk_cards: 0,
  task_timeboxes: 0,
  item_completions: 0,
  sessions: 0,
  calendar_sync: 0,
}

const columns = (names: string) => names.split(' ')

/** The columns that are copied, and how a row that the account already has is updated from the older one. */
const INSERTS: Record<AdoptionTable, { columns: string[]; update?: string }> = {
  workspaces: {
    columns: columns(
      'id name sort_order rhythm todo_label done_label hidden_fields created_at updated_at deleted_at',
    ),
  },
  resources: {
    columns: columns(
      'id workspace_id kind target label sort_order args open_on_start origin_os origin_device_id local_target local_args',
    ),
    update: 'local_target = excluded.local_target, local_args = excluded.local_args',
  },
  task_views: { columns: columns('id name config created_at updated_at deleted_at') },
  note_views: { columns: columns('id name config created_at updated_at deleted_at') },
  task_sections: { columns: columns('id workspace_id name sort_order created_at updated_at deleted_at') },
  task_states: { columns: columns('id workspace_id name sort_order created_at updated_at deleted_at') },
  tags: { columns: columns('id name created_at updated_at deleted_at') },
  items: {
    columns: columns(
      'id kind state_id tag_ids body_doc note_origin note_category title body workspace_id done completed_at due_date deadline_date section_id horizon start_time end_time recur progress priority calendar_event_id calendar_dirty created_at updated_at deleted_at',
    ),
    update: `calendar_event_id = coalesce(items.calendar_event_id, excluded.calendar_event_id),
             calendar_dirty = max(items.calendar_dirty, excluded.calendar_dirty)`,
  },
  images: {
    columns: columns(
      'id workspace_id storage_attempt name mime width height bytes created_at updated_at deleted_at',
    ),
  },
  vesk_cards: { columns: columns('id workspace_id kind ref_id position created_at updated_at deleted_at') },
  task_timeboxes: {
    columns: columns(
      'id item_id start_at end_at created_at updated_at deleted_at calendar_event_id calendar_signature',
    ),
    update: 'calendar_event_id = coalesce(task_timeboxes.calendar_event_id, excluded.calendar_event_id)',
  },
  item_completions: { columns: columns('id item_id completed_at round') },
  sessions: {
    columns: columns(
      'id task_intervals workspace_id workspace_name started_at stopped_at log status origin_device_id discarded_at',
    ),
  },
  calendar_sync: {
    columns: columns(
      'session_id status calendar_event_id attempts last_error last_attempt_at synced_at title_dirty',
    ),
  },
}

/** Without an update, an existing row stays, including a completion of the same day with another id. */
export function insertSql(table: AdoptionTable): string {
  const { columns, update } = INSERTS[table]
  return `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})
          ON CONFLICT ${update ? `(id) DO UPDATE SET ${update}` : 'DO NOTHING'}`
}
