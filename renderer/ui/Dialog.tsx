import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react'
import { isCancel } from './keys.ts'
import './dialog.css'

interface DialogProps {
  label: string
  className?: string
  /** For a dialog whose content outlives its closing; others are open as long as they are mounted. */
  open?: boolean
  /** Asked by Escape and by a click beside the dialog; the owner decides whether it closes. */
  onClose: () => void
  children: ReactNode
}

/** A dialog over the window. Focus returns to where it was. */
export function Dialog({ label, className = '', open = true, onClose, children }: DialogProps) {
  const dialog = useRef<HTMLDialogElement>(null)
  const pressedBeside = useRef(false)
  const close = useEffectEvent(onClose)

  useEffect(() => {
    if (!open) return
    const before = document.activeElement as HTMLElement | null
    const shown = dialog.current!
    // The browser closes a dialog at the second Escape whatever its owner says, so the key never gets that far.
    const onKeyDown = (press: KeyboardEvent) => {
      if (!isCancel(press) || press.defaultPrevented || document.querySelector(':popover-open')) return
      if (topmost() !== shown) return
      press.preventDefault()
      close()
    }
    shown.showModal()
    document.addEventListener('keydown', onKeyDown)
    return () => {
      document.removeEventListener('keydown', onKeyDown)
      shown.close()
      before?.focus()
    }
  }, [open])

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: Escape does by key what the click beside the dialog does
    <dialog
      ref={dialog}
      className={`dialog stand ${className}`}
      aria-label={label}
      onCancel={cancel => {
        if (cancel.target !== dialog.current) return
        cancel.preventDefault()
        onClose()
      }}
      onPointerDown={press => {
        pressedBeside.current = press.target === dialog.current
      }}
      onClick={click => {
        // Marking text may well end beside the dialog.
        if (pressedBeside.current && click.target === dialog.current) onClose()
      }}
    >
      <div className="dialog-body">{children}</div>
    </dialog>
  )
}

/** The dialog that was opened last lies on top: the one that holds the focus, or the last of the page. */
const topmost = () =>
  document.activeElement?.closest('dialog:modal') ?? [...document.querySelectorAll('dialog:modal')].at(-1)
