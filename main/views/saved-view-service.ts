import type { Clock } from '#main/clock.ts'
import type { Queryable } from '#main/database/queryable.ts'
import type {
  NoteViewConfig,
  NoteViewPrefs,
  SavedView,
  TaskViewConfig,
  TaskViewPrefs,
} from '#shared/records/saved-view.ts'

export interface SavedViewDeps {
  db: Queryable
  clock?: Clock
}

export class SavedViewService<Config, Prefs> {
  constructor(_deps: SavedViewDeps) {}
  declare list: () => Promise<SavedView<Config>[]>
  declare save: (
    id: string | null,
    name: string,
    prefs: Prefs,
    seen: SavedView<Config> | null,
  ) => Promise<SavedView<Config>>
  declare remove: (id: string, seen: SavedView<Config>) => Promise<void>
}

export class TaskViewService extends SavedViewService<TaskViewConfig, TaskViewPrefs> {}
export class NoteViewService extends SavedViewService<NoteViewConfig, NoteViewPrefs> {}
