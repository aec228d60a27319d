import { createContext, type ReactNode, useContext, useSyncExternalStore } from 'react'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import type { RowLook } from '../items/ItemRow.tsx'
import type { BoardModel, BoardState } from './board-model.ts'

/** What every card of a board draws from. It seldom changes: each change draws all cards again. */
export interface BoardView {
  model: BoardModel
  workspace: WorkspaceView
  look: RowLook
  /** The tags of the filter's group; null without a filter. */
  tagIds: readonly string[] | null
  deleted: boolean
}

export const BoardContext = createContext<BoardView | null>(null)

export const useBoard = (): BoardView => useContext(BoardContext)!

/** One part of the board's state: only a change of that part draws the component again. */
export const useBoardState = <Part>(model: BoardModel, part: (state: BoardState) => Part): Part =>
  useSyncExternalStore(model.subscribe, () => part(model.state))

/** What only the cards with an editor or a saved view in them follow. */
export interface BoardScene {
  workspaces: WorkspaceView[]
  itemRev: number
  openItemId: string | null
  /** The open item's editor, wherever it stands. */
  editor: ReactNode
}

export const BoardSceneContext = createContext<BoardScene | null>(null)

export const useBoardScene = (): BoardScene => useContext(BoardSceneContext)!
