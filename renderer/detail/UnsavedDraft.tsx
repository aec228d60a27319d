import { useEffect, useMemo, useRef, useSyncExternalStore } from 'react'
import { t } from '#shared/language/translate.ts'
import { logFailure } from '#shared/log.ts'
import { useLocalDraft } from '../drafts/use-local-draft.ts'
import { type OpenItem, unsavedInput } from './open-item.ts'

/** Keeps what isn't saved yet as a draft on this device. */
export function UnsavedDraft({ detail }: { detail: OpenItem }) {
  const state = useSyncExternalStore(detail.state.subscribe, detail.state.get)
  // For a long body it takes a while to say: it is asked for only when the draft is written.
  const drop = useLocalDraft(
    t('drafts.item'),
    useMemo(() => () => unsavedInput(state), [state]),
  )
  const latest = useRef(drop)
  latest.current = drop
  useEffect(
    () => () => {
      // What the detail saves on its way out needs no draft any more.
      detail.flush().then(async result => {
        if ((result === 'saved' || result === 'closed') && !detail.state.get().orphaned)
          await latest.current().catch(logFailure('dropping a draft'))
      })
    },
    [detail],
  )
  return null
}
