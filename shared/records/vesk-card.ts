/**
 * What a card of a vesk's board shows: the tasks without a section, one section, one note, a picture file, an
 * uploaded picture, or a saved view.
 */
export type VeskCardKind = 'tasks' | 'section' | 'note' | 'file' | 'image' | 'task_view' | 'note_view'

/** Whether the card is a list of tasks, which can be folded. */
export const holdsTasks = (kind: VeskCardKind): boolean => kind === 'tasks' || kind === 'section'

export interface VeskCard {
  key: string
  kind: VeskCardKind
  /** What the card shows; null for the task list. */
  refId: string | null
  /** False while the card is still in the automatic order. */
  placed: boolean
}

/** The new place of a moved card: before or after another card, named by its key, or at the end. */
export type CardPlace = { before: string } | { after: string } | { end: true }

/** A card's identity in rows, answers and the order a window saw. */
export const cardKey = (kind: VeskCardKind, refId: string | null): string => `${kind}:${refId ?? ''}`
