import { useEffect, useRef } from 'react'

/** The selected entry of a list. If it is removed from the list, it stays until another entry is selected. */
export function useShown<Entry extends { id: string }>(
  list: readonly Entry[],
  selectedId: string | null,
): Entry | null {
  const last = useRef<Entry | null>(null)
  const kept = last.current?.id === selectedId ? last.current : null
  const shown = list.find(({ id }) => id === selectedId) ?? kept
  useEffect(() => {
    last.current = shown
  })
  return shown
}
