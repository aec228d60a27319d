import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { useNavigation } from '../navigation/navigation.ts'
import { isFocusLost } from '../ui/focus.ts'
import { isCancel } from '../ui/keys.ts'
import { useSkipCovered } from '../ui/use-skip-covered.ts'

interface BoardDetailProps {
  /** Over a dimmed window; otherwise the board beside it stays in use. It may change while the dialog is open. */
  modal: boolean
  label: string
  className?: string
  /** What had the focus before, where that is no longer to be seen: a window that moves takes it from its controls. */
  opener?: Element | null
  /** The owner closes the dialog, or doesn't. */
  onClose: () => void
  children: ReactNode
}

/** The dialog of a board that holds an open item or a picture. The focus goes back to where it came from. */
export function BoardDetail({ modal, label, className = '', opener, onClose, children }: BoardDetailProps) {
  const dialog = useRef<HTMLDialogElement>(null)
  const pressedBeside = useRef(false)
  const navigating = useNavigation()?.navigating ?? false
  const close = useEffectEvent(onClose)

  useSkipCovered(dialog, '.at-side + .cards')

  const [before] = useState(() => opener ?? document.activeElement)

  useLayoutEffect(() => {
    const shown = dialog.current!
    return () => {
      shown.close()
      returnFocus(before)
    }
  }, [before])

  useLayoutEffect(() => {
    const shown = dialog.current!
    const focused = document.activeElement
    if (shown.open) shown.close()
    if (modal) shown.showModal()
    else shown.show()
    if (focused instanceof HTMLElement && shown.contains(focused)) focused.focus({ preventScroll: true })
  }, [modal])

  const entered = useRef(false)
  useEffect(() => {
    // While the window moves, the dialog can't take the focus it is shown with.
    if (navigating) return
    const shown = dialog.current!
    const takes = entered.current ? isFocusLost() : !shown.contains(document.activeElement)
    if (!entered.current) revealBesideBoard(shown)
    entered.current = true
    if (takes) shown.focus({ preventScroll: true })
  }, [navigating])

  useEffect(() => {
    // The browser closes a modal dialog at the second Escape whatever its owner says: the key never gets that far.
    const onKeyDown = (press: KeyboardEvent) => {
      if (!isCancel(press) || press.defaultPrevented) return
      const target = press.target as Element
      const inside = target.closest('dialog') === dialog.current
      const elsewhere = modal
        ? document.querySelector(':popover-open')
        : !inside || target.closest(OWN_ESCAPE)
      if (elsewhere || (modal && !inside && target !== document.body)) return
      press.preventDefault()
      close()
    }
    document.addEventListener('keydown', onKeyDown)
    return () => document.removeEventListener('keydown', onKeyDown)
  }, [modal])

  const beside = ({
    target,
    clientX: x,
    clientY: y,
  }: {
    target: unknown
    clientX: number
    clientY: number
  }) => {
    const { left, right, top, bottom } = dialog.current!.getBoundingClientRect()
    return target === dialog.current && (x < left || x > right || y < top || y > bottom)
  }

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: Escape does by key what the click beside the dialog does
    <dialog
      ref={dialog}
      tabIndex={-1}
      className={`board-detail ${className}`}
      aria-label={label}
      aria-modal={modal || undefined}
      inert={navigating}
      onCancel={cancel => {
        if (cancel.target !== dialog.current) return
        cancel.preventDefault()
        // Beside the board, Escape in a text only leaves the text.
        if (modal) onClose()
      }}
      onPointerDown={press => {
        pressedBeside.current = modal && beside(press)
      }}
      onClick={click => {
        const pressed = pressedBeside.current
        pressedBeside.current = false
        if (pressed && beside(click)) onClose()
      }}
    >
      {children}
    </dialog>
  )
}

/** Beside the board, the dialog starts where the cards do, and the resume panel may have pushed those far down. */
function revealBesideBoard(dialog: HTMLDialogElement): void {
  const pushedDown = dialog.closest('.at-side') && dialog.getBoundingClientRect().top > innerHeight / 3
  if (pushedDown) dialog.scrollIntoView({ block: 'start', behavior: 'instant' })
}

/** Where Escape means something else than closing. */
const OWN_ESCAPE = 'input, textarea, select, [contenteditable="true"], [popover]'

/** How long the place that had the focus may take to come back. */
const PATIENCE_MS = 2000

const AWAY = '[inert], .board.is-page'

/** Returns the focus to the element that opened a dialog, once it can take it and nothing else has. */
function returnFocus(opener: Element | null): void {
  if (!(opener instanceof HTMLElement) || opener === document.body) return
  const until = performance.now() + PATIENCE_MS
  const back = () => opener.focus({ preventScroll: true })
  const wait = () => {
    if (!opener.isConnected || performance.now() > until) return
    if (!isFocusLost()) return
    if (opener.closest(AWAY)) requestAnimationFrame(wait)
    else back()
  }
  if (opener.isConnected && !opener.closest(AWAY)) back()
  else queueMicrotask(wait)
}
