import { type ReactNode, useEffect, useRef } from 'react'
import './dialog.css'

interface DialogProps {
  label: string
  className?: string
  /** Asked by Escape and by a click beside the dialog; the owner decides whether it closes, and unmounts it. */
  onClose: () => void
  children: ReactNode
}

/** A dialog over the window, open as long as it is mounted. Focus returns to where it was. */
export function Dialog({ label, className = '', onClose, children }: DialogProps) {
  const dialog = useRef<HTMLDialogElement>(null)
  useEffect(() => {
    const before = document.activeElement as HTMLElement | null
    const shown = dialog.current!
    shown.showModal()
    return () => {
      shown.close()
      before?.focus()
    }
  }, [])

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
      onClick={click => {
        if (click.target === dialog.current) onClose()
      }}
    >
      <div className="dialog-body">{children}</div>
    </dialog>
  )
}
