import { type MouseEvent, type ReactNode, useEffect, useState } from 'react'

/** How long an armed button waits for its second press. */
const ARMED_MS = 3000

interface ConfirmButtonProps {
  label: ReactNode
  /** What the button says while it waits for the second press. */
  armedLabel: ReactNode
  onConfirm: (click: MouseEvent) => void
  disabled?: boolean
  className?: string
}

/** A button for irreversible actions: the first press arms it for a few seconds, the second confirms. */
export function ConfirmButton({
  label,
  armedLabel,
  onConfirm,
  disabled,
  className = 'btn late',
}: ConfirmButtonProps) {
  const [armed, setArmed] = useState(false)
  useEffect(() => {
    if (!armed) return
    const timer = setTimeout(() => setArmed(false), ARMED_MS)
    return () => clearTimeout(timer)
  }, [armed])

  return (
    <button
      type="button"
      className={`${className} ${armed ? 'is-armed' : ''}`}
      disabled={disabled}
      onBlur={() => setArmed(false)}
      onClick={click => {
        setArmed(!armed)
        if (armed) onConfirm(click)
      }}
    >
      {armed ? armedLabel : label}
    </button>
  )
}
