import { createContext, type ReactNode, useContext, useSyncExternalStore } from 'react'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import type { RowLook } from '../items/ItemRow.tsx'
import type { BoardModel, BoardState } from './board-model.ts'

/** The context of all cards. It changes rarely, since each change renders all of them. */
export interface BoardView {
  model: BoardModel
  workspace: WorkspaceView
  look: RowLook
  /** The ids of the tags to filter by; null without a filter. */
  tagIds: readonly string[] | null
  deleted: boolean
}

export const BoardContext = createContext<BoardView | null>(null)

export const useBoard = (): BoardView => useContext(BoardContext)!

/** Subscribes to a part of the board's state; only a change of that part renders the component. */
export const useBoardState = <Part>(model: BoardModel, part: (state: BoardState) => Part): Part =>
  useSyncExternalStore(model.subscribe, () => part(model.state))

/** The context that only cards with an editor, an add field or a saved view use. It changes at least every minute. */
export interface BoardScene {
  workspaces: WorkspaceView[]
  itemRev: number
  openItemId: string | null
  /** The open item's editor, to render in its card or in the dialog. */
  editor: ReactNode
}

export const BoardSceneContext = createContext<BoardScene | null>(null)

export const useBoardScene = (): BoardScene => useContext(BoardSceneContext)!
