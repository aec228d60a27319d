import { Icon } from './Icon.tsx'

interface CheckProps {
  label: string
  checked: boolean
  disabled?: boolean
  onToggle: () => void
}

/** The box before a task. The second click of a double click does nothing, wherever it lands, nor does a held key. */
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
    onClick={click => {
      if (click.detail < 2) onToggle()
    }}
  >
    <Icon name="check" />
  </button>
)
