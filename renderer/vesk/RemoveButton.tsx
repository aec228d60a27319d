import { Icon } from '../ui/Icon.tsx'

interface RemoveButtonProps {
  label: string
  onClick: () => void
}

/** The × of a row in the settings. It doesn't ask, so it stands apart from the row's other buttons. */
export const RemoveButton = ({ label, onClick }: RemoveButtonProps) => (
  <button type="button" className="remove" aria-label={label} onClick={onClick}>
    <Icon name="close" className="s14" />
  </button>
)
