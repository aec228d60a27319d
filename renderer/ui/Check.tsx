import { Icon } from './Icon.tsx'

interface CheckProps {
  label: string
  checked: boolean
  disabled?: boolean
  onToggle: () => void
}

/** A task's checkbox. Ignores key repeat. */
export const Check = ({ label, checked, disabled, onToggle }: CheckProps) => (
  // biome-ignore lint/a11y/useSemanticElements: the drawn box is a button, so that it can be pressed only once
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
