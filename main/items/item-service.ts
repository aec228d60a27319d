import type { TrashStart } from '#main/database/trash-time.ts'
import type {
  Item,
  ItemInput,
  ItemKind,
  ItemSave,
  NoteCategory,
  RoomList,
  SaveResult,
  ScheduleChange,
  SectionChange,
  StatusChange,
  TaskPriority,
  TrashedItem,
} from '#shared/records/item.ts'
import type { ItemChanges, ItemCursor, ItemScope, TaskTitle } from '#shared/records/item-list.ts'
import type { Section } from '#shared/records/section.ts'
import type { Timebox, TimeboxInput } from '#shared/records/timebox.ts'
import * as completion from './completion.ts'
import * as creation from './creation.ts'
import * as filing from './filing.ts'
import { ItemCore, type ItemDeps } from './item-core.ts'
import * as ladder from './ladder.ts'
import { listChanges } from './list-changes.ts'
import type { NoteRange } from './note-range.ts'
import * as properties from './properties.ts'
import * as reading from './reading.ts'
import * as revival from './revival.ts'
import * as sections from './sections.ts'
import * as text from './text.ts'
import * as timeboxes from './timeboxes.ts'
import * as trash from './trash.ts'

/**
 * All operations on tasks and notes. Each change is one transaction, which compares the rows with what the
 * caller last saw before it writes; the rules themselves are in the modules beside this one.
 */
export class ItemService {
  private readonly core: ItemCore
  private readonly transaction: ItemDeps['transaction']

  constructor(deps: ItemDeps) {
    this.core = new ItemCore(deps)
    this.transaction = deps.transaction
  }

  // Creating, reading and filing

  create(input: ItemInput): Promise<Item> {
    return this.transaction(() => creation.create(this.core, input))
  }

  add(workspaceId: string, title: string): Promise<RoomList> {
    return this.transaction(() => creation.add(this.core, workspaceId, title))
  }

  list(): Promise<Item[]> {
    return reading.list(this.core)
  }

  get(id: string): Promise<Item | null> {
    return reading.get(this.core, id)
  }

  listRoom(workspaceId: string): Promise<RoomList> {
    return this.core.listRoom(workspaceId)
  }

  listRoomNotes(workspaceId: string): Promise<Item[]> {
    return reading.listRoomNotes(this.core, workspaceId)
  }

  calendarTasks(): Promise<Item[]> {
    return reading.calendarTasks(this.core)
  }

  listChanges(scope: ItemScope, since: ItemCursor | null): Promise<ItemChanges> {
    return listChanges(this.core, scope, since)
  }

  taskTitles(workspaceId: string): Promise<TaskTitle[]> {
    return this.core.items.listTaskTitles(workspaceId)
  }

  logCandidates(workspaceId: string, fromIso: string): Promise<Item[]> {
    return reading.logCandidates(this.core, workspaceId, fromIso)
  }

  rename(id: string, title: string): Promise<RoomList> {
    return this.transaction(() => filing.rename(this.core, id, title))
  }

  setKind(id: string, kind: ItemKind): Promise<Item> {
    return this.transaction(() => filing.setKind(this.core, id, kind))
  }

  assign(id: string, workspaceId: string | null): Promise<Item> {
    return this.transaction(() => filing.assign(this.core, id, workspaceId))
  }

  // Scheduling and single properties

  schedule(id: string, change: ScheduleChange): Promise<Item> {
    return this.transaction(() => ladder.schedule(this.core, id, change))
  }

  setDue(id: string, dueDate: string | null): Promise<Item> {
    return this.transaction(() => ladder.setDue(this.core, id, dueDate))
  }

  setHorizon(id: string, horizon: string | null): Promise<Item> {
    return this.transaction(() => ladder.setHorizon(this.core, id, horizon))
  }

  place(id: string, dueDate: string | null, horizon: string | null): Promise<Item> {
    return this.transaction(() => ladder.place(this.core, id, dueDate, horizon))
  }

  setTime(id: string, startTime: string | null, endTime: string | null): Promise<Item> {
    return this.transaction(() => ladder.setTime(this.core, id, startTime, endTime))
  }

  setRecur(id: string, rule: string): Promise<Item> {
    return this.transaction(() => ladder.setRecur(this.core, id, rule))
  }

  setDeadline(id: string, date: string | null, seen: string | null): Promise<Item> {
    return this.transaction(() => properties.setDeadline(this.core, id, date, seen))
  }

  setPriority(id: string, priority: TaskPriority | null, seen: TaskPriority | null): Promise<Item> {
    return this.transaction(() => properties.setPriority(this.core, id, priority, seen))
  }

  setNoteCategory(id: string, category: NoteCategory | null, seen: NoteCategory | null): Promise<Item> {
    return this.transaction(() => properties.setNoteCategory(this.core, id, category, seen))
  }

  // Completion

  toggle(id: string): Promise<RoomList> {
    return this.transaction(() => completion.toggle(this.core, id))
  }

  setStatus(id: string, change: StatusChange): Promise<Item> {
    return this.transaction(() => completion.setStatus(this.core, id, change))
  }

  // Sections and timeboxes

  listSections(): Promise<Section[]> {
    return sections.listSections(this.core)
  }

  createSection(workspaceId: string, name: string): Promise<Section> {
    return this.transaction(() => sections.createSection(this.core, workspaceId, name))
  }

  renameSection(id: string, name: string, seen: Section): Promise<void> {
    return this.transaction(() => sections.renameSection(this.core, id, name, seen))
  }

  removeSection(id: string, seen: Section): Promise<void> {
    return this.transaction(() => sections.removeSection(this.core, id, seen))
  }

  moveSection(id: string, direction: -1 | 1, seenOrder: string[]): Promise<void> {
    return this.transaction(() => sections.moveSection(this.core, id, direction, seenOrder))
  }

  setSection(id: string, change: SectionChange): Promise<Item> {
    return this.transaction(() => sections.setSection(this.core, id, change))
  }

  listTimeboxes(itemId?: string): Promise<Timebox[]> {
    return this.core.items.listPlanned(itemId)
  }

  saveTimebox(input: TimeboxInput): Promise<Timebox> {
    return this.transaction(() => timeboxes.saveTimebox(this.core, input))
  }

  removeTimebox(id: string, seen: Pick<Timebox, 'start' | 'end'>): Promise<void> {
    return this.transaction(() => timeboxes.removeTimebox(this.core, id, seen))
  }

  // Text, trash and revival

  save(id: string, input: ItemSave): Promise<SaveResult> {
    return this.transaction(() => text.save(this.core, id, input))
  }

  setBody(id: string, markdown: string): Promise<Item> {
    return this.transaction(() => text.setBody(this.core, id, markdown))
  }

  setText(id: string, title: string, markdown: string): Promise<Item> {
    return this.transaction(() => text.setText(this.core, id, title, markdown))
  }

  linkTarget(id: string, href: string): Promise<string> {
    return text.linkTarget(this.core, id, href)
  }

  remove(id: string): Promise<RoomList> {
    return this.transaction(() => trash.remove(this.core, id))
  }

  trashed(start: TrashStart): Promise<TrashedItem[]> {
    return trash.trashed(this.core, start)
  }

  restore(id: string, seenDeletedAt: string | null): Promise<Item> {
    return this.transaction(() => trash.restore(this.core, id, seenDeletedAt))
  }

  purge(id: string): Promise<void> {
    return this.transaction(() => trash.purge(this.core, id))
  }

  purgeExpired(start: TrashStart, now: Date): Promise<number> {
    return this.transaction(() => trash.purgeExpired(this.core, start, now))
  }

  revive(input: revival.ReviveInput): Promise<Item> {
    return this.transaction(() => revival.revive(this.core, input))
  }

  extract(
    noteId: string,
    seen: Pick<Item, 'title' | 'body' | 'workspaceId'>,
    range: NoteRange,
    title: string,
  ): Promise<Item> {
    return this.transaction(() => revival.extract(this.core, noteId, seen, range, title))
  }
}
