import { ConfirmButton } from '../ui/ConfirmButton.tsx'
import { Icon } from '../ui/Icon.tsx'

interface RemoveButtonProps {
  label: string
  armedLabel: string
  onConfirm: () => void
}

/** The × of a row in the settings. It asks first. */
export function RemoveButton({ label, armedLabel, onConfirm }: RemoveButtonProps) {
  return (
    <ConfirmButton
      className=""
      label={
        <>
          <span className="hide">{label}</span>
          <Icon name="close" className="s14" />
        </>
      }
      armedLabel={armedLabel}
      onConfirm={onConfirm}
    />
  )
}
