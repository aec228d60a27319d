import { type CSSProperties, useEffect, useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import { MAX_SHADE, type RoomAppearance } from '#shared/records/room-appearance.ts'
import { useNavigation } from '../navigation/navigation.ts'
import { Choice } from '../ui/Choice.tsx'
import { Dialog } from '../ui/Dialog.tsx'
import { isFocusLost } from '../ui/focus.ts'
import { Icon } from '../ui/Icon.tsx'
import { Notice } from '../ui/Notice.tsx'
import { BackgroundGenerator } from './BackgroundGenerator.tsx'
import { COLOURS, colourOf, PLACES, thumbnailOf, viewStyle } from './backgrounds.ts'
import type { RoomModel, RoomState } from './room-model.ts'
import './picker.css'

interface BackgroundPickerProps {
  model: RoomModel
  state: RoomState
  workspaceId: string
  removed: boolean
  open: boolean
  onClose: () => void
}

/** The dialog for a vesk's background. It is at the side, without a backdrop, so that the room is the preview. */
export function BackgroundPicker({
  model,
  state,
  workspaceId,
  removed,
  open,
  onClose,
}: BackgroundPickerProps) {
  const [tab, setTab] = useState<'built-in' | 'ai'>('built-in')
  // Once opened, the generator stays mounted and continues while the dialog is closed.
  const [generating, setGenerating] = useState(false)
  const navigating = useNavigation()?.navigating ?? false
  const { settings, image, picking } = state
  const disabled = removed || picking

  return (
    <Dialog label={t('veskRoom.veskBackground')} className="wall" open={open} onClose={onClose}>
      <div className="wall-in" inert={navigating}>
        <header>
          <h2>{t('veskRoom.veskBackground')}</h2>
          <button type="button" className="icon-btn" aria-label={t('common.close')} onClick={onClose}>
            <Icon name="close" />
          </button>
        </header>
        <p className="sum">{t('veskRoom.builtInBackgroundsFollowLightAndDarkMode')}</p>
        <Choice
          label={t('veskRoom.backgroundOptions')}
          className="fill"
          value={tab}
          options={[
            { value: 'built-in', label: t('veskRoom.chooseBackground') },
            { value: 'ai', label: t('veskRoom.createWithAI') },
          ]}
          onChange={chosen => {
            setTab(chosen)
            if (chosen === 'ai') setGenerating(true)
          }}
        />
        {open && tab === 'built-in' && <BuiltIn model={model} state={state} disabled={disabled} />}
        {generating && (
          <div hidden={tab !== 'ai'}>
            <BackgroundGenerator
              workspaceId={workspaceId}
              appliedImage={settings.background === 'custom' ? image : null}
              disabled={disabled}
              apply={model.applyGenerated}
            />
          </div>
        )}
      </div>
    </Dialog>
  )
}

interface BuiltInProps {
  model: RoomModel
  state: RoomState
  disabled: boolean
}

function BuiltIn({ model, state: { settings, image, picking, error }, disabled }: BuiltInProps) {
  const { background, shade } = settings
  const pickButton = useRef<HTMLButtonElement>(null)
  // The button was disabled while picking, and so lost the focus.
  useEffect(() => {
    if (!picking && isFocusLost()) pickButton.current?.focus()
  }, [picking])
  const tile = (id: RoomAppearance['background'], name: string, style: CSSProperties, kind = '') => (
    <button
      key={id}
      type="button"
      className="tile"
      aria-pressed={id === background}
      onClick={() => model.change({ background: id })}
    >
      <i className={kind} style={style} />
      <span className="cut">{name}</span>
    </button>
  )
  return (
    <fieldset className="built-in" disabled={disabled} aria-label={t('veskRoom.builtInBackgrounds')}>
      <section aria-labelledby="room-places">
        <h3 id="room-places">{t('veskRoom.places')}</h3>
        <div className="tiles">
          {PLACES.map(place => tile(place.id, t(place.name), viewStyle(thumbnailOf(place)), 'is-view'))}
          {image && tile('custom', t('veskRoom.myImage'), { backgroundImage: `url("${image}")` })}
        </div>
      </section>
      <section aria-labelledby="room-colours">
        <h3 id="room-colours">{t('veskRoom.solidColors')}</h3>
        <div className="tiles inks">
          {COLOURS.map(colour => tile(colour.id, t(colour.name), { background: colourOf(colour) }))}
        </div>
      </section>
      <div className="own">
        <button type="button" ref={pickButton} className="btn" onClick={model.pick}>
          {t(picking ? 'veskRoom.preparingImage' : 'veskRoom.chooseMyImage')}
        </button>
        <span className="sum">{t('veskRoom.pNGJPGWebPGIFUpTo32MB')}</span>
      </div>
      {error && <Notice wrong>{error}</Notice>}
      {!COLOURS.some(({ id }) => id === background) && (
        <label className="shade">
          <span>{t('veskRoom.dimBackground')}</span>
          <input
            type="range"
            min={0}
            max={MAX_SHADE}
            value={shade}
            style={{ '--v': `${(shade / MAX_SHADE) * 100}%` } as CSSProperties}
            onChange={change => model.show({ shade: change.target.valueAsNumber })}
            onPointerUp={model.save}
            onKeyUp={model.save}
            onBlur={model.save}
          />
          <output>{shade}%</output>
        </label>
      )}
      <p className="sum">{t('veskRoom.savedForThisVeskOnThisDevice')}</p>
    </fieldset>
  )
}
