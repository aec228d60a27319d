import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { useNavigation } from '../navigation/navigation.ts'
import { isFocusLost } from '../ui/focus.ts'
import { isCancel } from '../ui/keys.ts'
import { useSkipCovered } from '../ui/use-skip-covered.ts'

interface BoardDetailProps {
  /** If false, the board beside the dialog stays usable. May change while the dialog is open. */
  modal: boolean
  label: string
  className?: string
  /** The element that had the focus before, if a navigation may remove it before the dialog opens. */
  opener?: Element | null
  /** Called on Escape and on a click on the backdrop; the parent decides whether to close. */
  onClose: () => void
  children: ReactNode
}

/** The board's dialog for an open item or a picture. On closing, the focus returns to where it was. */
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
    // During a navigation the dialog is inert and can't be focused.
    if (navigating) return
    const shown = dialog.current!
    const takes = entered.current ? isFocusLost() : !shown.contains(document.activeElement)
    if (!entered.current) revealBesideBoard(shown)
    entered.current = true
    if (takes) (shown.querySelector<HTMLElement>('.item-detail') ?? shown).focus({ preventScroll: true })
  }, [navigating])

  useEffect(() => {
    // The browser force-closes a modal dialog on the second Escape, so the key is handled here first.
    const onKeyDown = (press: KeyboardEvent) => {
      if (!isCancel(press) || press.defaultPrevented) return
      const target = press.target as Element
      const inside = target.closest('dialog') === dialog.current
      if (document.querySelector(':popover-open') || !(inside || (modal && target === document.body))) return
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
        // In the non-modal dialog, Escape in a text field must not close it.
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

/** The non-modal dialog starts at the top of the cards, which the resume panel may have moved far down. */
function revealBesideBoard(dialog: HTMLDialogElement): void {
  const pushedDown = dialog.closest('.at-side') && dialog.getBoundingClientRect().top > innerHeight / 3
  if (pushedDown) dialog.scrollIntoView({ block: 'start', behavior: 'instant' })
}

/** How long to wait until the element that had the focus is visible again. */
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
