import { useRef, useSyncExternalStore } from 'react'
import type { WindowState, WindowStore } from './window-state.ts'

/** Some fields of the window's state; only a change to one of them draws the component again. */
export function useSlice<Field extends keyof WindowState>(
  store: WindowStore,
  fields: readonly Field[],
): Pick<WindowState, Field> {
  const last = useRef<Pick<WindowState, Field>>(null)
  return useSyncExternalStore(store.subscribe, () => {
    const now = store.get()
    if (!last.current || fields.some(field => now[field] !== last.current?.[field])) last.current = now
    return last.current
  })
}
