import { type RefObject, useEffect } from 'react'
import { hasMovedOn, SLIP_PX } from '../ui/pointer.ts'
import { scrollersAround } from '../ui/scrolling.ts'
import type { ItemsModel } from './items-model.ts'

/**
 * Notes the rows beside one that is deleted by a click on its ×, until the mouse leaves that place or the user scrolls:
 * one of them moves there, and whoever clears a list clicks on.
 */
export function useBesideRemoved(page: RefObject<HTMLElement | null>, model: ItemsModel): void {
  useEffect(() => {
    const onClick = ({ target, detail }: MouseEvent) => {
      const row = detail > 0 && (target as Element).closest('.x')?.closest<HTMLElement>('li.row')
      if (!row || !page.current?.contains(row)) return
      const rows = [...page.current.querySelectorAll<HTMLElement>('li.row')]
      const at = rows.indexOf(row)
      // Only at the end of a scrolled list do the rows above move down.
      const isAtEnd = scrollersAround(row).some(
        ({ scrollTop, scrollHeight, clientHeight }) =>
          scrollTop > Math.max(0, scrollHeight - clientHeight - row.offsetHeight),
      )
      const beside = [isAtEnd ? rows[at - 1] : undefined, rows[at + 1]]
      model.set({ besideRemoved: beside.flatMap(row => row?.dataset.item ?? []) })
    }
    const leave = () => {
      if (model.state.besideRemoved.length > 0) model.set({ besideRemoved: [] })
    }
    const listening = new AbortController()
    const { signal } = listening
    document.addEventListener('click', onClick, { signal })
    document.addEventListener('pointermove', move => hasMovedOn(move, SLIP_PX) && leave(), { signal })
    document.addEventListener('wheel', leave, { signal, passive: true })
    return () => listening.abort()
  }, [page, model])
}
