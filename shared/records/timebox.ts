/** A planned block of time for a one-off task. */
export interface Timebox {
  id: string
  itemId: string
  start: string
  end: string
  createdAt: string
  updatedAt: string
  deletedAt: string | null
}

export interface TimeboxInput {
  /** Chosen by the caller, so that a creation sent twice makes one block. */
  id: string
  itemId: string
  start: string
  end: string
  /** Null for a new block. */
  seen: Pick<Timebox, 'start' | 'end'> | null
}
