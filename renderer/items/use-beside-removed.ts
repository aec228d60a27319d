import { type RefObject, useEffect } from 'react'
import type { ItemsModel } from './items-model.ts'

/**
 * Notes the rows beside one that is deleted by a click on its ×, until the mouse leaves that place: one of them moves
 * there, and whoever clears a list clicks on.
 */
export function useBesideRemoved(page: RefObject<HTMLElement | null>, model: ItemsModel): void {
  useEffect(() => {
    let place: DOMRect | null = null
    const onClick = ({ target, detail }: MouseEvent) => {
      const row = detail > 0 && (target as Element).closest('.x')?.closest<HTMLElement>('li.row')
      if (!row || !page.current?.contains(row)) return
      const rows = [...page.current.querySelectorAll<HTMLElement>('li.row')]
      const at = rows.indexOf(row)
      place = row.getBoundingClientRect()
      model.set({ besideRemoved: [rows[at - 1]?.dataset.item, rows[at + 1]?.dataset.item] })
    }
    const onMove = ({ clientX: x, clientY: y }: PointerEvent) => {
      if (!place || (x >= place.left && x < place.right && y >= place.top && y < place.bottom)) return
      place = null
      model.set({ besideRemoved: [] })
    }
    const listening = new AbortController()
    document.addEventListener('click', onClick, { signal: listening.signal })
    document.addEventListener('pointermove', onMove, { signal: listening.signal })
    return () => listening.abort()
  }, [page, model])
}
