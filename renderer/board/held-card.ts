import type { Item } from '#shared/records/item.ts'
import { type CardPlace, cardKey, type VeskCard } from '#shared/records/vesk-card.ts'

/** The item that is edited in place, and the card that it was in when it was opened. It stays there. */
export interface Held {
  id: string
  kind: Item['kind']
  key: string
}

export const hold = ({ id, kind, sectionId }: Item): Held => ({
  id,
  kind,
  key: homeOf({ id, kind, sectionId }),
})

/** The key of the card that contains an item. */
export const homeOf = ({ id, kind, sectionId }: Pick<Item, 'id' | 'kind' | 'sectionId'>): string =>
  kind === 'note' ? cardKey('note', id) : sectionId ? cardKey('section', sectionId) : cardKey('tasks', null)

/**
 * The cards to show: those of the board, but an item edited in place keeps its card, even if the board no longer has
 * that, and isn't shown in a second one.
 */
export function shownCards(board: VeskCard[], before: readonly VeskCard[], held: Held | null): VeskCard[] {
  if (!held) return board
  const cards = board.filter(
    ({ kind, refId, key }) => key === held.key || kind !== 'note' || refId !== held.id,
  )
  const at = before.findIndex(({ key }) => key === held.key)
  if (at >= 0 && !cards.some(({ key }) => key === held.key)) cards.splice(at, 0, before[at]!)
  return cards
}

/** The target of a move, relative to another card. */
export type CardSide = { before: string } | { after: string }

/**
 * Converts a target next to a card that the board no longer has to one next to the nearest card that it has. Null if
 * there is none.
 */
export function realPlace(
  place: CardSide,
  moved: string,
  shown: readonly string[],
  board: readonly string[],
): CardPlace | null {
  const target = 'before' in place ? place.before : place.after
  if (board.includes(target)) return place
  const real = (key: string) => key !== moved && board.includes(key)
  const at = shown.indexOf(target)
  const above = shown.slice(0, Math.max(0, at)).findLast(real)
  const below = shown.slice(at + 1).find(real)
  const nearest = [above && { after: above }, below && { before: below }]
  return ('before' in place ? nearest : nearest.reverse()).find(found => !!found) || null
}
