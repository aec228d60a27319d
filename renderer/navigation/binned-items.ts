import type { Image } from '#shared/records/image.ts'

/** Something that went to the trash, and how to bring it back. */
export interface Binned {
  id: string
  restore: () => Promise<unknown>
}

const listeners = new Set<(binned: Binned) => void>()

/** Tells the window that an item went to the trash, so that it can offer to undo that. */
export const announceBinnedItem = (id: string): void =>
  announce({ id, restore: () => orvanel.items.restore(id, null) })

export const announceBinnedImage = ({ id, deletedAt, workspaceId }: Image): void =>
  announce({ id, restore: () => orvanel.images.restore(id, deletedAt!, workspaceId) })

function announce(binned: Binned): void {
  for (const listener of [...listeners]) listener(binned)
}

export function onBinned(listener: (binned: Binned) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
