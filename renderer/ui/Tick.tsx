import type { ReactNode } from 'react'

interface TickProps {
  label: ReactNode
  checked: boolean
  disabled?: boolean
  onChange: (checked: boolean) => void
}

/** A checkbox with a label. */
export const Tick = ({ label, checked, disabled, onChange }: TickProps) => (
  <label className="tick">
    <input
      type="checkbox"
      className="check i-check"
      checked={checked}
      disabled={disabled}
      onChange={({ target }) => onChange(target.checked)}
    />
    {label}
  </label>
)
