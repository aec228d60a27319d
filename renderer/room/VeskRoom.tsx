import type { ReactNode } from 'react'
import { DEFAULT_ROOM_APPEARANCE, type RoomAppearance } from '#shared/records/room-appearance.ts'
import type { Flush } from '../shell/checks.ts'
import './room.css'

/** What a room hands to the page and the board inside it. */
export interface RoomHandle {
  settings: RoomAppearance
  change: (patch: Partial<RoomAppearance>) => Promise<void>
  /** Settles what is still being stored; true once the appearance is. */
  flush: () => Promise<boolean>
  backgroundButton: ReactNode
}

export interface VeskRoomProps {
  workspaceId: string
  /** The vesk was deleted while its room is shown. */
  removed: boolean
  canLeaveItem: Flush
  children: (room: RoomHandle) => ReactNode
}

/** The room of a vesk: its background, with the page on it. */
export const VeskRoom = ({ children }: VeskRoomProps) => (
  <div className="room is-paper">
    {children({
      settings: DEFAULT_ROOM_APPEARANCE,
      change: async () => {},
      flush: async () => true,
      backgroundButton: null,
    })}
  </div>
)
