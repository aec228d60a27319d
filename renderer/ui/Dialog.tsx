import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react'
import { topmostDialog } from './focus.ts'
import { isCancel } from './keys.ts'
import './dialog.css'

interface DialogProps {
  label: string
  className?: string
  /** For a dialog that stays mounted while closed. By default it is open while mounted. */
  open?: boolean
  /** Called on Escape and on a click on the backdrop; the parent decides whether to close. */
  onClose: () => void
  children: ReactNode
}

/** A modal dialog. On closing, the focus returns to where it was. */
export function Dialog({ label, className = '', open = true, onClose, children }: DialogProps) {
  const dialog = useRef<HTMLDialogElement>(null)
  const pressedBeside = useRef(false)
  const close = useEffectEvent(onClose)

  useEffect(() => {
    if (!open) return
    const before = document.activeElement as HTMLElement
    const shown = dialog.current!
    // The browser force-closes a dialog on the second Escape, so the key is handled here first.
    const onKeyDown = (press: KeyboardEvent) => {
      if (!isCancel(press) || press.defaultPrevented || document.querySelector(':popover-open')) return
      if (topmostDialog() !== shown) return
      press.preventDefault()
      close()
    }
    shown.showModal()
    document.addEventListener('keydown', onKeyDown)
    return () => {
      document.removeEventListener('keydown', onKeyDown)
      // While inert, it isn't focused by the browser, which would do so without restoring the caret.
      before.inert = true
      shown.close()
      before.inert = false
      before.focus({ preventScroll: true })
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
        // A text selection dragged out of the dialog must not close it.
        if (pressedBeside.current && click.target === dialog.current) onClose()
      }}
    >
      <div className="dialog-body">{children}</div>
    </dialog>
  )
}
