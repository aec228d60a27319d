import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import { isFocusLost } from '../ui/focus.ts'

interface Place {
  item: string | undefined
  /** The index among the row's buttons. */
  control: number
  /** The items below it. Their elements may be replaced when the list changes. */
  below: Set<string | undefined>
}

const rowsIn = (page: HTMLElement) => [...page.querySelectorAll<HTMLElement>('li.row')]
const controlsOf = (row: HTMLElement) => [...row.querySelectorAll<HTMLElement>('button')]

/**
 * Restores the keyboard focus after the list has changed: to the same row if it has moved, or to the next one if it is
 * gone. Then never to its delete button, since the key that deleted the row may still be held down.
 */
export function useRowFocus(page: RefObject<HTMLElement | null>, list: unknown): void {
  const last = useRef<Place | null>(null)
  useEffect(() => {
    const listening = new AbortController()
    const note = (event: Event) => {
      const focused = event.target as HTMLElement
      // After a click, Space scrolls the list.
      const isByKey = page.current?.contains(focused) && focused.matches(':focus-visible')
      const row = isByKey ? focused.closest<HTMLElement>('li.row') : null
      const rows = row ? rowsIn(page.current!) : []
      last.current = row && {
        item: row.dataset.item,
        control: controlsOf(row).indexOf(focused),
        below: new Set(rows.slice(rows.indexOf(row) + 1).map(({ dataset }) => dataset.item)),
      }
    }
    const forget = () => {
      last.current = null
    }
    document.addEventListener('focusin', note, { signal: listening.signal })
    document.addEventListener('pointerdown', forget, { signal: listening.signal, capture: true })
    return () => listening.abort()
  }, [page])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the focus is lost only when the list changes
  useLayoutEffect(() => {
    const place = last.current
    if (!place || !page.current || !isFocusLost()) return
    const rows = rowsIn(page.current)
    const same = rows.find(({ dataset }) => dataset.item === place.item)
    const row = same ?? rows.find(({ dataset }) => place.below.has(dataset.item)) ?? rows.at(-1)
    if (!row) return
    const control = controlsOf(row)[place.control]
    const safe =
      control && (same || !control.matches('.x')) ? control : row.querySelector<HTMLElement>('.title')
    safe?.focus({ preventScroll: true })
  }, [list, page])
}
