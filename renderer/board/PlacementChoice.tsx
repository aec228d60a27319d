import { type MessageKey, t } from '#shared/language/translate.ts'
import { ROOM_DETAILS, type RoomAppearance } from '#shared/records/room-appearance.ts'

const placements = {
  modal: 'veskBoard.openInModal',
  side: 'veskBoard.openBesideBoard',
  focus: 'veskBoard.openAsPage',
  inline: 'veskBoard.editInPlace',
} as const satisfies Record<RoomAppearance['detail'], MessageKey>

interface PlacementChoiceProps {
  value: RoomAppearance['detail']
  disabled: boolean
  onChange: (value: RoomAppearance['detail']) => void
}

/** Chooses where items open in this vesk. */
export const PlacementChoice = ({ value, disabled, onChange }: PlacementChoiceProps) => (
  <select
    className="pick bare"
    aria-label={t('veskBoard.editorView')}
    title={t('veskBoard.editorView')}
    disabled={disabled}
    value={value}
    onChange={change => onChange(change.target.value as RoomAppearance['detail'])}
  >
    {ROOM_DETAILS.map(detail => (
      <option key={detail} value={detail}>
        {t(placements[detail])}
      </option>
    ))}
  </select>
)
