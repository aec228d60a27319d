import type { Item } from '#shared/records/item.ts'
import { cardKey, type VeskCard } from '#shared/records/vesk-card.ts'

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
