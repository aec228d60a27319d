import { randomUUID } from 'node:crypto'
import { type Clock, systemClock } from '#main/clock.ts'
import type { Queryable } from '#main/database/queryable.ts'
import { refusal } from '#shared/language/refusal.ts'
import { parseJson } from '#shared/records/reading.ts'
import {
  type NoteViewConfig,
  type NoteViewPrefs,
  noteViewConfig,
  restoreNoteView,
  restoreTaskView,
  type SavedView,
  type TaskViewConfig,
  type TaskViewPrefs,
  taskViewConfig,
} from '#shared/records/saved-view.ts'

export interface SavedViewDeps {
  db: Queryable
  clock?: Clock
}

/** The differences between the saved views of tasks and those of notes. */
interface ViewKind<Config, Prefs> {
  table: 'task_views' | 'note_views'
  /** Reads any stored view: one that a newer version saved must not hide the others. */
  restore(value: unknown): Config
  /** The text under which a view is stored. */
  encode(prefs: Prefs): string
}

/** Saved views: named settings for showing a list, available on every device. */
export class SavedViewService<Config extends Prefs, Prefs extends { where: string }> {
  private readonly db: Queryable
  private readonly clock: Clock
  private readonly kind: ViewKind<Config, Prefs>

  constructor({ db, clock = systemClock }: SavedViewDeps, kind: ViewKind<Config, Prefs>) {
    this.db = db
    this.clock = clock
    this.kind = kind
  }

  async list(): Promise<SavedView<Config>[]> {
    const rows = await this.db.getAll<{ id: string; name: string; config: string }>(
      `SELECT id, name, config FROM ${this.kind.table} WHERE deleted_at IS NULL ORDER BY created_at, id`,
    )
    return rows.map(row => ({ ...row, config: this.kind.restore(parseJson(row.config)) }))
  }

  /** Saves a new view, or with an id changes the one that the caller saw as `seen`. */
  async save(
    id: string | null,
    name: string,
    prefs: Prefs,
    seen: SavedView<Config> | null,
  ): Promise<SavedView<Config>> {
    const config = this.kind.encode(prefs)
    const clean = typeof name === 'string' ? name.trim() : ''
    if (!clean || clean.length > 120) throw refusal('useAViewNameOf1120Characters')
    if (id !== null && (typeof id !== 'string' || !id)) throw refusal('checkTheView')

    return this.db.transaction(async () => {
      if (id !== null) await this.check(id, seen)
      await this.checkVesk(prefs.where)
      const at = this.clock.now().toISOString()
      const view = { id: id ?? randomUUID(), name: clean, config: this.kind.restore(parseJson(config)) }
      if (id === null) {
        await this.db.execute(
          `INSERT INTO ${this.kind.table} (id, name, config, created_at, updated_at) VALUES (?, ?, ?, ?, ?)`,
          [view.id, clean, config, at, at],
        )
      } else {
        // A rename alone keeps the settings as stored, including those that only a newer version knows.
        const renamed = seen !== null && this.kind.encode(seen.config) === config
        await this.db.execute(
          `UPDATE ${this.kind.table} SET name = ?, config = coalesce(?, config), updated_at = ? WHERE id = ?`,
          [clean, renamed ? null : config, at, id],
        )
      }
      return view
    })
  }

  remove(id: string, seen: SavedView<Config>): Promise<void> {
    return this.db.transaction(async () => {
      await this.check(id, seen)
      const at = this.clock.now().toISOString()
      await this.db.execute(`UPDATE ${this.kind.table} SET deleted_at = ?, updated_at = ? WHERE id = ?`, [
        at,
        at,
        id,
      ])
    })
  }

  private async check(id: string, seen: SavedView<Config> | null): Promise<void> {
    const current = (await this.list()).find(view => view.id === id)
    const unchanged =
      current &&
      seen?.id === current.id &&
      seen.name === current.name &&
      this.kind.encode(seen.config) === this.kind.encode(current.config)
    if (!unchanged) throw refusal('theSavedViewWasChangedOrDeletedReloadIt')
  }

  private async checkVesk(where: string): Promise<void> {
    if (where === 'all' || where === 'none') return
    const vesk = await this.db.getOptional('SELECT 1 FROM workspaces WHERE id = ? AND deleted_at IS NULL', [
      where,
    ])
    if (!vesk) throw refusal('checkTheVeskSelectedForThisView')
  }
}

export class TaskViewService extends SavedViewService<TaskViewConfig, TaskViewPrefs> {
  constructor(deps: SavedViewDeps) {
    super(deps, { table: 'task_views', restore: restoreTaskView, encode: taskViewConfig })
  }
}

export class NoteViewService extends SavedViewService<NoteViewConfig, NoteViewPrefs> {
  constructor(deps: SavedViewDeps) {
    super(deps, { table: 'note_views', restore: restoreNoteView, encode: noteViewConfig })
  }
}
