import type { ReactNode } from 'react'

interface ChoiceProps<Value extends string> {
  label: string
  options: readonly { value: Value; label: ReactNode; disabled?: boolean }[]
  /** Null while the stored choice is unknown. */
  value: Value | null
  onChange: (value: Value) => void
  className?: string
}

/** A segmented control: a row of joined buttons, one of them pressed. */
export const Choice = <Value extends string>({
  label,
  options,
  value,
  onChange,
  className = '',
}: ChoiceProps<Value>) => (
  <fieldset className={`seg ${className}`} aria-label={label}>
    {options.map(option => (
      <button
        type="button"
        key={option.value}
        aria-pressed={option.value === value}
        disabled={option.disabled}
        onClick={() => onChange(option.value)}
      >
        {option.label}
      </button>
    ))}
  </fieldset>
)
