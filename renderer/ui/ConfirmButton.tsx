import { type MouseEvent, type ReactNode, useEffect, useState } from 'react'

/** How long an armed button waits for its second press. */
const ARMED_MS = 3000

/** A second press that follows sooner is a slip. */
export const SLIP_MS = 500

interface ConfirmButtonProps {
  label: ReactNode
  /** What the button says while it waits for the second press. */
  armedLabel: ReactNode
  onConfirm: (click: MouseEvent) => void
  disabled?: boolean
  className?: string
}

/** A button for irreversible actions: the first press arms it for a few seconds, the second confirms, unless it is a slip. */
export function ConfirmButton({
  label,
  armedLabel,
  onConfirm,
  disabled,
  className = 'btn late',
}: ConfirmButtonProps) {
  /** When it was last pressed. Null unless it waits for the second press. */
  const [armedAt, setArmedAt] = useState<number | null>(null)
  const armed = armedAt !== null
  useEffect(() => {
    if (armedAt === null) return
    const timer = setTimeout(() => setArmedAt(null), ARMED_MS)
    return () => clearTimeout(timer)
  }, [armedAt])

  return (
    <button
      type="button"
      className={`${className} ${armed ? 'is-armed' : ''}`}
      disabled={disabled}
      onBlur={() => setArmedAt(null)}
      onClick={click => {
        const confirms = armed && click.timeStamp - armedAt > SLIP_MS
        setArmedAt(confirms ? null : (armedAt ?? click.timeStamp))
        if (confirms) onConfirm(click)
      }}
    >
      {armed ? armedLabel : label}
    </button>
  )
}
