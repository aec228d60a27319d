export const ROOM_BACKGROUNDS = [
  'photo',
  'illustration',
  'jeju-studio',
  'seaside-study',
  'forest-cabin',
  'city-office',
  'coworking',
  'rainy-cafe',
  'old-library',
  'plain',
  'clay',
  'sage',
  'mist',
  'lilac',
  'forest',
  'night',
  'custom',
] as const

export const ROOM_TASKS = ['lists', 'cards'] as const
export const ROOM_DETAILS = ['modal', 'side', 'focus', 'inline'] as const
export const MAX_SHADE = 45

/** How a vesk's room looks on this device. */
export interface RoomAppearance {
  background: (typeof ROOM_BACKGROUNDS)[number]
  /** Darkening over a picture, in percent. */
  shade: number
  tasks: (typeof ROOM_TASKS)[number]
  /** Where an opened item's editor is shown. */
  detail: (typeof ROOM_DETAILS)[number]
}

/** The initial look of every room. */
export const DEFAULT_ROOM_APPEARANCE: RoomAppearance = {
  background: 'photo',
  shade: 16,
  tasks: 'lists',
  detail: 'modal',
}
