import type { Transaction } from '#main/database/queryable.ts'
import type { RoomAppearance } from '#shared/records/room-appearance.ts'
import type { Pictures } from './pictures.ts'

export interface BoardStoreDeps {
  kv: { get(key: string): Promise<string | null>; set(key: string, value: string): Promise<void> }
  /** `WorkspaceService`, whose `get` refuses a vesk that isn't there. */
  workspaces: { get(id: string): Promise<RoomVesk> }
  transaction: Transaction
  pictures: Pictures
}

interface RoomVesk {
  resources: { id: string; kind: string; target: string; localTarget?: string; boundHere: boolean }[]
}

/** The board as an older version laid it out; only read, to seed the order of the cards. */
export interface BoardLayout {
  sections: {
    id: string
    title: string
    cards: { id: string; kind: 'item' | 'image' | 'task-view' | 'note-view'; span: 1 | 2 | 3 }[]
  }[]
}

export class BoardStore {
  constructor(_deps: BoardStoreDeps) {}
  declare load: (workspaceId: string) => Promise<BoardLayout | null>
  declare appearance: (
    workspaceId: string,
  ) => Promise<{ settings: RoomAppearance | null; image: string | null }>
  declare saveAppearance: (workspaceId: string, settings: RoomAppearance) => Promise<void>
  declare pickBackground: (workspaceId: string) => Promise<string | null>
  declare applyGeneratedBackground: (workspaceId: string, image: string) => Promise<string>
  declare preview: (workspaceId: string, resourceId: string) => Promise<string | null>
}
