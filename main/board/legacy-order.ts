import { cardKey, holdsTasks, type VeskCard, type VeskCardKind } from '#shared/records/vesk-card.ts'
import type { BoardLayout } from './board-layout.ts'
import { type BoardInput, orderCards, possibleKeys } from './board-order.ts'

type LegacyKind = BoardLayout['sections'][number]['cards'][number]['kind']

const KINDS: Record<LegacyKind, VeskCardKind> = {
  item: 'note',
  image: 'file',
  'task-view': 'task_view',
  'note-view': 'note_view',
}

/**
 * The board order for the cards of an older layout: the tasks and their sections first, then the layout's
 * other cards, if they still exist. Its groups and widths have no equivalent.
 */
export function legacyOrder(layout: BoardLayout, board: BoardInput): Pick<VeskCard, 'kind' | 'refId'>[] {
  const order: Pick<VeskCard, 'kind' | 'refId'>[] = orderCards(board).filter(({ kind }) => holdsTasks(kind))
  const free = possibleKeys(board)
  for (const { id, kind } of layout.sections.flatMap(section => section.cards)) {
    if (free.delete(cardKey(KINDS[kind], id))) order.push({ kind: KINDS[kind], refId: id })
  }
  return order
}
