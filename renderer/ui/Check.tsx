import { Icon } from './Icon.tsx'

interface CheckProps {
  label: string
  checked: boolean
  disabled?: boolean
  onToggle: () => void
}

/** A task's checkbox. Ignores key repeat. */
export const Check = ({ label, checked, disabled, onToggle }: CheckProps) => (
  // biome-ignore lint/a11y/useSemanticElements: a native checkbox can't ignore key repeat
  <button
    type="button"
    className="check"
    role="checkbox"
    aria-checked={checked}
    aria-label={label}
    disabled={disabled}
    onKeyDown={press => {
      if (press.repeat && press.key === 'Enter') press.preventDefault()
    }}
    onClick={onToggle}
  >
    <Icon name="check" />
  </button>
)
