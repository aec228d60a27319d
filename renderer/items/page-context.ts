import { createContext, type RefObject, useContext, useSyncExternalStore } from 'react'
import type { Section } from '#shared/records/section.ts'
import type { Tag } from '#shared/records/tag.ts'
import type { TaskState } from '#shared/records/task-state.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import type { NoteViewConfig } from '../view/note-view.ts'
import type { TaskViewConfig } from '../view/task-view.ts'
import type { RowLook } from './ItemRow.tsx'
import type { ItemsModel, ItemsState } from './items-model.ts'

/** What the layouts of the items page draw from. */
export interface ItemsPageView {
  model: ItemsModel
  kind: 'task' | 'note'
  embedded: boolean
  view: TaskViewConfig
  noteView: NoteViewConfig
  where: string
  workspaces: WorkspaceView[]
  sections: Section[]
  states: TaskState[]
  tags: Tag[]
  /** The same moment for the whole day: nothing that is drawn depends on the hour. */
  today: Date
  look: RowLook
  openItemId: string | null
  /** The item to which the list was scrolled before. */
  topItemId: string | null
  /** Whether new items can be written here. */
  canAdd: boolean
  /** The view around which the board has made a card belongs to another vesk. */
  scopeMismatch: boolean
  body: RefObject<HTMLDivElement | null>
}

export const ItemsPageContext = createContext<ItemsPageView | null>(null)

export const useItemsPage = (): ItemsPageView => useContext(ItemsPageContext)!

/** One part of the page's state: only a change of that part draws the component again. */
export const useItemsState = <Part>(model: ItemsModel, part: (state: ItemsState) => Part): Part =>
  useSyncExternalStore(model.subscribe, () => part(model.state))
