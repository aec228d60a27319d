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
import type { Section } from '#shared/records/section.ts'
import type { Timebox, TimeboxInput } from '#shared/records/timebox.ts'
import type { ItemDeps, ReviveInput } from './item-core.ts'

export class ItemService {
  constructor(_deps: ItemDeps) {}

  declare create: (input: ItemInput) => Promise<Item>
  declare add: (workspaceId: string, title: string) => Promise<RoomList>
  declare list: () => Promise<Item[]>
  declare get: (id: string) => Promise<Item | null>
  declare listRoom: (workspaceId: string) => Promise<RoomList>
  declare listRoomNotes: (workspaceId: string) => Promise<Item[]>
  declare calendarTasks: () => Promise<Item[]>
  declare rename: (id: string, title: string) => Promise<RoomList>
  declare setKind: (id: string, kind: ItemKind) => Promise<Item>
  declare assign: (id: string, workspaceId: string | null) => Promise<Item>

  declare schedule: (id: string, change: ScheduleChange) => Promise<Item>
  declare setDue: (id: string, dueDate: string | null) => Promise<Item>
  declare setHorizon: (id: string, horizon: string | null) => Promise<Item>
  declare place: (id: string, dueDate: string | null, horizon: string | null) => Promise<Item>
  declare setTime: (id: string, startTime: string | null, endTime: string | null) => Promise<Item>
  declare setRecur: (id: string, text: string) => Promise<Item>
  declare setDeadline: (id: string, date: string | null, seen: string | null) => Promise<Item>
  declare setPriority: (id: string, priority: TaskPriority | null, seen: TaskPriority | null) => Promise<Item>
  declare setNoteCategory: (
    id: string,
    category: NoteCategory | null,
    seen: NoteCategory | null,
  ) => Promise<Item>

  declare toggle: (id: string) => Promise<RoomList>
  declare setStatus: (id: string, change: StatusChange) => Promise<Item>
  declare logCandidates: (workspaceId: string, fromIso: string) => Promise<Item[]>

  declare listSections: () => Promise<Section[]>
  declare createSection: (workspaceId: string, name: string) => Promise<Section>
  declare renameSection: (id: string, name: string, seen: Section) => Promise<void>
  declare removeSection: (id: string, seen: Section) => Promise<void>
  declare moveSection: (id: string, direction: -1 | 1, seenOrder: string[]) => Promise<void>
  declare setSection: (id: string, change: SectionChange) => Promise<Item>
  declare listTimeboxes: (itemId?: string) => Promise<Timebox[]>
  declare saveTimebox: (input: TimeboxInput) => Promise<Timebox>
  declare removeTimebox: (id: string, seen: Pick<Timebox, 'start' | 'end'>) => Promise<void>

  declare save: (id: string, input: ItemSave) => Promise<SaveResult>
  declare setBody: (id: string, markdown: string) => Promise<Item>
  declare setText: (id: string, title: string, markdown: string) => Promise<Item>
  declare linkTarget: (id: string, href: string) => Promise<string>
  declare remove: (id: string) => Promise<RoomList>
  declare trashed: (since: string) => Promise<TrashedItem[]>
  declare restore: (id: string, seenDeletedAt: string | null) => Promise<Item>
  declare purge: (id: string) => Promise<void>
  declare purgeExpired: (since: string) => Promise<number>
  declare revive: (input: ReviveInput) => Promise<Item>
  declare extract: (
    noteId: string,
    seen: Pick<Item, 'title' | 'body' | 'workspaceId'>,
    range: { start: number; end: number },
    title: string,
  ) => Promise<Item>
}
