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
  gap = GAP,
): Map<string, Placement> {
  const floors = new Array<number>(Math.max(1, columns)).fill(0)
  const places = new Map<string, Placement>()
  for (const { key, wide, height } of cards) {
    const before = held?.get(key) ?? -1
    const column = wide ? 0 : before in floors ? before : floors.indexOf(Math.min(...floors))
    const start = wide ? Math.max(...floors) : floors[column]!
    const rowSpan = Math.max(1, Math.ceil((Math.max(0, height) + gap) / ROW))
    places.set(key, { column, wide, rowStart: start + 1, rowSpan })
    if (wide) floors.fill(start + rowSpan)
    else floors[column] = start + rowSpan
  }
  return places
}

/** How far apart two columns are, in rows: about the width of a column. */
const COLUMN_STEP = 80

/**
 * The index among the other cards that brings a card closest to the point where it was dropped. Since the order decides
 * the column of each card, this tries every index. -1 if the card was deleted elsewhere during the drag.
 */
export function dropIndex(
  cards: readonly (MasonryCard & { height: number })[],
  places: ReadonlyMap<string, Placement>,
  columns: number,
  dropped: string,
  at: { column: number; row: number },
): number {
  const own = cards.findIndex(({ key }) => key === dropped)
  if (own < 0) return own
  const others = cards.toSpliced(own, 1)
  const { column, wide, rowStart, rowSpan } = places.get(dropped)!
  // Without the card, those below it move up.
  const isBelow = (wide || column === at.column) && rowStart < at.row
  const row = isBelow ? at.row - rowSpan : at.row
  const distances = cards.map((_, index) => {
    const place = masonry([...others.slice(0, index), cards[own]!], columns).get(dropped)!
    return Math.hypot(wide ? 0 : (place.column - at.column) * COLUMN_STEP, place.rowStart - row)
  })
  return distances.indexOf(Math.min(...distances))
}
