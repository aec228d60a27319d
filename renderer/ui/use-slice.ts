import { useRef, useSyncExternalStore } from 'react'
import type { Store } from './store.ts'

/** Subscribes to some fields of a store; the component re-renders only when one of them changes. */
export function useSlice<State extends object, Field extends keyof State>(
  store: Pick<Store<State>, 'get' | 'subscribe'>,
  fields: readonly Field[],
): Pick<State, Field> {
  const last = useRef<Pick<State, Field>>(null)
  return useSyncExternalStore(store.subscribe, () => {
    const now = store.get()
    if (!last.current || fields.some(field => now[field] !== last.current?.[field])) last.current = now
    return last.current
  })
}
