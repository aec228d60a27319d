import { createContext, type RefObject, useContext, useSyncExternalStore } from 'react'
import type { Section } from '#shared/records/section.ts'
import type { Tag } from '#shared/records/tag.ts'
import type { TaskState } from '#shared/records/task-state.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import type { NoteViewConfig } from '../view/note-view.ts'
import type { TaskViewConfig } from '../view/task-view.ts'
import type { RowLook } from './ItemRow.tsx'
import type { ItemsModel, ItemsState } from './items-model.ts'

/** The context of the items page's layouts. */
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
  /** The start of the day, so that nothing renders again until the next one. */
  today: Date
  look: RowLook
  openItemId: string | null
  /** The topmost item of the restored scroll position. */
  topItemId: string | null
  /** Whether items can be added here. */
  canAdd: boolean
  /** For a card on a board: its view belongs to another vesk. */
  scopeMismatch: boolean
  body: RefObject<HTMLDivElement | null>
}

export const ItemsPageContext = createContext<ItemsPageView | null>(null)

export const useItemsPage = (): ItemsPageView => useContext(ItemsPageContext)!

/** Subscribes to a part of the page's state; only a change of that part renders the component. */
export const useItemsState = <Part>(model: ItemsModel, part: (state: ItemsState) => Part): Part =>
  useSyncExternalStore(model.subscribe, () => part(model.state))
