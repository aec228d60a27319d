import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import { isFocusLost } from '../ui/focus.ts'

interface Place {
  item: string | undefined
  /** Which of the row's buttons. */
  control: number
  /** Which of the rows on the page. */
  at: number
}

const rowsIn = (page: HTMLElement) => [...page.querySelectorAll<HTMLElement>('li.row')]
const controlsOf = (row: HTMLElement) => [...row.querySelectorAll<HTMLElement>('button')]

/**
 * Whoever goes through the rows by keyboard keeps their place when the list changes: with a row that has moved, and
 * at the next one when it is gone. A key that deleted a row and is still held down must not delete that one too.
 */
export function useRowFocus(page: RefObject<HTMLElement | null>, list: unknown): void {
  const last = useRef<Place | null>(null)
  useEffect(() => {
    const listening = new AbortController()
    const note = (event: Event) => {
      const focused = event.target as HTMLElement
      const row = page.current?.contains(focused) ? focused.closest<HTMLElement>('li.row') : null
      last.current = row && {
        item: row.dataset.item,
        control: controlsOf(row).indexOf(focused),
        at: rowsIn(page.current!).indexOf(row),
      }
    }
    const forget = () => {
      last.current = null
    }
    document.addEventListener('focusin', note, { signal: listening.signal })
    document.addEventListener('pointerdown', forget, { signal: listening.signal, capture: true })
    return () => listening.abort()
  }, [page])

  // biome-ignore lint/correctness/useExhaustiveDependencies: only another list can take the focus away
  useLayoutEffect(() => {
    const place = last.current
    if (!place || !page.current || !isFocusLost()) return
    const rows = rowsIn(page.current)
    const same = rows.find(({ dataset }) => dataset.item === place.item)
    const row = same ?? rows[place.at] ?? rows.at(-1)
    if (!row) return
    const control = controlsOf(row)[place.control]
    const safe =
      control && (same || !control.matches('.x')) ? control : row.querySelector<HTMLElement>('.title')
    safe?.focus({ preventScroll: true })
  }, [list, page])
}
