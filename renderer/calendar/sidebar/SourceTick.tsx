import type { CSSProperties } from 'react'

interface SourceTickProps {
  label: string
  color: string
  title?: string
  checked: boolean
  disabled?: boolean
  onChange: (checked: boolean) => void
}

/** A check box in a calendar's colour. */
export const SourceTick = ({ label, color, title, checked, disabled, onChange }: SourceTickProps) => (
  <label className="cal-source" title={title} style={{ '--c': color } as CSSProperties}>
    <input
      type="checkbox"
      className="check i-check"
      checked={checked}
      disabled={disabled}
      onChange={({ target }) => onChange(target.checked)}
    />
    <span className="cut">{label}</span>
  </label>
)
