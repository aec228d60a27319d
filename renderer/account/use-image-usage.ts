import { useEffect, useState } from 'react'
import type { AccountStatus } from '#shared/records/account.ts'
import type { ImageUsage } from '#shared/records/image-store.ts'

/** How full the account's picture storage is; null while that isn't known. */
export function useImageUsage({ state, user }: AccountStatus, lastSyncedAt?: string | null) {
  const [usage, setUsage] = useState<ImageUsage | null>(null)
  const userId = user?.id
  const isOpen = userId !== undefined && state !== 'deleting' && state !== 'deleted'

  // biome-ignore lint/correctness/useExhaustiveDependencies: another user or a new sync is a reason to read again
  useEffect(() => {
    if (!isOpen) {
      setUsage(null)
      return
    }
    let asked = 0
    const read = () => {
      asked += 1
      const number = asked
      const take = (answer: ImageUsage | null) => number === asked && setUsage(answer)
      orvanel.images.usage().then(take, () => take(null))
    }
    read()
    const stop = orvanel.data.onChanged(({ tables }) => {
      if (tables.includes('images')) read()
    })
    window.addEventListener('focus', read)
    return () => {
      asked = -1
      stop()
      window.removeEventListener('focus', read)
    }
  }, [isOpen, userId, state, lastSyncedAt])
  return usage
}
