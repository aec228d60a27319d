import type { AccountStatus } from '#shared/records/account.ts'
import type { ImageUsage } from '#shared/records/image-store.ts'
import { useRead } from '../ui/use-read.ts'

/** The usage of the account's picture storage; null until it is known. Asks the server only while `active`. */
export function useImageUsage(
  { state, user }: AccountStatus,
  lastSyncedAt: string | null | undefined,
  active: boolean,
): ImageUsage | null {
  const isOpen = user?.id !== undefined && state !== 'deleting' && state !== 'deleted'
  const { value, error } = useRead(
    async () => (isOpen ? orvanel.images.usage() : null),
    [user?.id, state, lastSyncedAt],
    { tables: ['images'], onFocus: true, enabled: active },
  )
  return isOpen && !error ? value : null
}
