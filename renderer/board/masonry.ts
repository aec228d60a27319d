/** A card to be placed. */
export interface MasonryCard {
  key: string
  /** Spans every column. */
  wide: boolean
}

/** A card's position: its column, counted from 0, its first grid line, and its number of rows. */
export interface Placement {
  column: number
  wide: boolean
  rowStart: number
  rowSpan: number
}

/** The height of a grid row, and the gap around a card. */
export const ROW = 4
export const GAP = 16

export const columnCount = (width: number): number => (width > 820 ? 3 : width > 520 ? 2 : 1)

/** Places each card directly below another. A card in `held` keeps its column; others go to the shortest one. */
export function masonry(
  cards: readonly (MasonryCard & { height: number })[],
  columns: number,
  held?: ReadonlyMap<string, number> | null,
): Map<string, Placement> {
  const floors = new Array<number>(Math.max(1, columns)).fill(0)
  const places = new Map<string, Placement>()
  for (const { key, wide, height } of cards) {
    const before = held?.get(key) ?? -1
    const column = wide ? 0 : before in floors ? before : floors.indexOf(Math.min(...floors))
    const start = wide ? Math.max(...floors) : floors[column]!
    const rowSpan = Math.max(1, Math.ceil((Math.max(0, height) + GAP) / ROW))
    places.set(key, { column, wide, rowStart: start + 1, rowSpan })
    if (wide) floors.fill(start + rowSpan)
    else floors[column] = start + rowSpan
  }
  return places
}
