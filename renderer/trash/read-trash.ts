import type { TrashedImage } from '#shared/records/image-store.ts'
import type { Item } from '#shared/records/item.ts'
import { binnedAt, type Session } from '#shared/records/session.ts'
import type { OrvanelApi } from '#window-api/api.ts'
import { byText } from '../view/order.ts'

export type TrashRow = { key: string; binned: string; purgeAt: string } & (
  | { kind: 'session'; record: Session }
  | { kind: 'item'; record: Item }
  | { kind: 'image'; record: TrashedImage }
)

export type TrashApi = {
  [Topic in 'sessions' | 'items' | 'images']: Pick<OrvanelApi[Topic], 'trashed' | 'restore' | 'purge'>
}

/** Everything in the trash, newest first. If the times are equal: sessions, then items, then pictures. */
export async function readTrash(api: TrashApi): Promise<TrashRow[]> {
  const [sessions, items, images] = await Promise.all([
    api.sessions.trashed(),
    api.items.trashed(),
    api.images.trashed(),
  ])
  const rows: TrashRow[] = [
    ...sessions.map(session => row('session', session, binnedAt(session))),
    ...items.map(item => row('item', item, item.deletedAt!)),
    ...images.map(image => row('image', image, image.deletedAt!)),
  ]
  return rows.sort((a, b) => byText(b.binned, a.binned))
}

const row = <Kind extends string, Binned extends { id: string; purgeAt: string }>(
  kind: Kind,
  record: Binned,
  binned: string,
) => ({ kind, key: `${kind}:${record.id}`, binned, purgeAt: record.purgeAt, record })
