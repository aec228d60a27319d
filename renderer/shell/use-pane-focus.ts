import { useEffect, useRef } from 'react'
import { focusHeading, isFocusLost } from '../ui/focus.ts'
import { TYPING } from '../ui/keys.ts'

const PANE = '.stage > .detail'
const ROW = '.column [data-item]'

/**
 * Moves the focus into the side pane when it opens or its content changes, and back to the page when it closes. `shown`
 * is the open item's id, another key for other content, or null. While `busy`, the window is inert and can't be focused.
 * `hasNotice` if the window shows a notice: the pane then hasn't been closed by the user.
 */
export function usePaneFocus(shown: string | null, busy: boolean, hasNotice: boolean): void {
  // Recorded on each focus event, since the page has lost the focus by the time the pane is rendered.
  const lastOutside = useRef<HTMLElement | null>(null)
  useEffect(() => {
    const note = ({ target }: FocusEvent) => {
      if (target instanceof HTMLElement && !target.closest(PANE)) lastOutside.current = target
    }
    document.addEventListener('focusin', note)
    return () => document.removeEventListener('focusin', note)
  }, [])

  const open = useRef<{ key: string; waysBack: (HTMLElement | null)[] } | null>(null)
  useEffect(() => {
    const before = open.current
    if (busy || (before?.key ?? null) === shown) return
    if (shown !== null) {
      open.current = { key: shown, waysBack: [lastOutside.current, titleOf(neighbourOf(rowOf(shown)))] }
      enterPane()
    } else if (before) {
      open.current = null
      if (!isFocusLost()) return
      // The user may still be typing, and on a row the next space would open another item.
      if (hasNotice) focusHeading()
      // The row is looked up again, since an edit may have moved it to another group.
      else focusFirst([titleOf(rowOf(before.key)), ...before.waysBack])
    }
  }, [shown, busy, hasNotice])
}

function enterPane(): void {
  if (document.activeElement?.closest(`${PANE}, ${TYPING}`)) return
  const pane = document.querySelector<HTMLElement>(PANE)
  focusFirst([pane?.querySelector<HTMLElement>('.item-detail'), pane])
}

function focusFirst(candidates: (HTMLElement | null | undefined)[]): void {
  for (const candidate of candidates) {
    candidate?.focus({ preventScroll: true })
    if (document.activeElement === candidate) return
  }
}

const rowOf = (id: string) => document.querySelector(`.column [data-item="${CSS.escape(id)}"]`)

const titleOf = (row: Element | null) => row?.querySelector<HTMLElement>('.title') ?? null

/** The row that gets the focus if the item is deleted. */
function neighbourOf(row: Element | null): Element | null {
  if (!row) return null
  const rows = [...document.querySelectorAll(ROW)]
  const at = rows.indexOf(row)
  return rows[at + 1] ?? rows[at - 1] ?? null
}
