import { useEffect, useMemo, useRef, useSyncExternalStore } from 'react'
import { t } from '#shared/language/translate.ts'
import { logFailure } from '#shared/log.ts'
import { useLocalDraft } from '../drafts/use-local-draft.ts'
import { type OpenItem, unsavedInput } from './open-item.ts'

/** Stores unsaved input as a draft on this device. */
export function UnsavedDraft({ detail }: { detail: OpenItem }) {
  const state = useSyncExternalStore(detail.state.subscribe, detail.state.get)
  // A function, since serialising a long body is slow: it runs only when the draft is written.
  const drop = useLocalDraft(
    t('drafts.item'),
    useMemo(() => () => unsavedInput(state), [state]),
    state.item?.updatedAt,
  )
  const latest = useRef(drop)
  latest.current = drop
  useEffect(
    () => () => {
      // The detail saves on unmount; after that, the draft isn't needed.
      detail.flush().then(async result => {
        if ((result === 'saved' || result === 'closed') && !detail.state.get().orphaned)
          await latest.current().catch(logFailure('dropping a draft'))
      })
    },
    [detail],
  )
  return null
}
