const listeners = new Set<(itemId: string) => void>()

/** Tells the main window that an item went to the trash, so that it can offer to undo that. */
export function announceBinnedItem(itemId: string): void {
  for (const listener of [...listeners]) listener(itemId)
}

export function onBinnedItem(listener: (itemId: string) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
