import { type FormEvent, useEffect, useRef } from 'react'
import { uiLocale } from '#shared/language/locale.ts'
import { t } from '#shared/language/translate.ts'
import type { Beat, Rhythm, RhythmInput } from '#shared/records/rhythm.ts'
import { summarize } from '#shared/rhythm/labels.ts'
import { ConfirmButton } from '../ui/ConfirmButton.tsx'
import { Icon } from '../ui/Icon.tsx'
import { Tick } from '../ui/Tick.tsx'

const MAX_BEATS = 64
const MAX_NAME = 120

interface RhythmEditorProps {
  draft: RhythmInput
  /** A built-in rhythm, which can only be viewed and copied. */
  preset: boolean
  /** An existing rhythm of the user's, not a new one. */
  saved: boolean
  /** After a conflict, the version stored elsewhere, or null if the rhythm was deleted. */
  conflict?: Rhythm | null
  busy: boolean
  onChange: (draft: RhythmInput) => void
  onSubmit: (submit: FormEvent) => void
  onDuplicate: () => void
  onDelete: () => void
  onClose: () => void
  /** Resolves a conflict: the draft will replace `base`, or be saved as a new rhythm if that is null. */
  onRebase: (base: Rhythm | null) => void
}

export function RhythmEditor({
  draft,
  preset,
  saved,
  conflict,
  busy,
  onChange,
  onSubmit,
  onDuplicate,
  onDelete,
  onClose,
  onRebase,
}: RhythmEditorProps) {
  const disabled = preset || busy
  const { beats } = draft
  const setBeats = (next: Beat[]) => onChange({ ...draft, beats: next })
  const changeBeat = (index: number, patch: Partial<Beat>) =>
    setBeats(beats.with(index, { ...beats[index]!, ...patch }))
  const form = useRef<HTMLFormElement>(null)

  /** Moves a beat together with the focus, so that the next key press moves the same beat. */
  function move(from: number, by: -1 | 1) {
    const to = from + by
    setBeats(beats.with(from, beats[to]!).with(to, beats[from]!))
    const [up, down] = form.current!.querySelectorAll('.mv')[to]!.querySelectorAll('button')
    const [onward, back] = by < 0 ? [up, down] : [down, up]
    const next = beats[to + by] ? onward : back
    next?.focus()
  }

  // For a new rhythm, focus the name. Deferred, since a dialog that opens at the same time takes the focus first.
  const fresh = !preset && !saved
  useEffect(() => {
    if (fresh) queueMicrotask(() => form.current?.querySelector('input')?.focus())
  }, [fresh])

  return (
    <form ref={form} onSubmit={onSubmit} aria-label={t('rhythmSettings.rhythmSettings')}>
      <label>
        <span className="label">{t('common.name')}</span>
        <input
          className="field"
          aria-label={t('rhythmSettings.rhythmName')}
          required
          maxLength={MAX_NAME}
          disabled={disabled}
          value={draft.name}
          onChange={({ target }) => onChange({ ...draft, name: target.value })}
        />
      </label>
      <div>
        {beats.map((beat, at) => {
          const index = at + 1
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: beats have no id
            <div key={at} className="beat">
              <span className="count">{index}</span>
              <input
                className="field"
                aria-label={t('rhythmSettings.beatName', { index })}
                required
                maxLength={MAX_NAME}
                disabled={disabled}
                value={beat.name}
                onChange={({ target }) => changeBeat(at, { name: target.value })}
              />
              <span className="unit">
                <input
                  type="number"
                  className="field"
                  aria-label={t('rhythmSettings.beatMinutes', { index })}
                  required
                  min={1}
                  max={1440}
                  step={1}
                  disabled={disabled}
                  value={beat.minutes || ''}
                  // A digit typed after a click replaces the number.
                  onClick={click => click.currentTarget.select()}
                  onChange={({ target }) => changeBeat(at, { minutes: Number(target.value) })}
                />
                <span>{t('common.min')}</span>
              </span>
              <Tick
                label={t('rhythmSettings.rest')}
                checked={beat.rest}
                disabled={disabled}
                onChange={rest => changeBeat(at, { rest })}
              />
              <span className="mv">
                <button
                  type="button"
                  className="icon-btn"
                  aria-label={t('rhythmSettings.beatMoveUp', { index })}
                  disabled={disabled || at === 0}
                  onClick={() => move(at, -1)}
                >
                  ↑
                </button>
                <button
                  type="button"
                  className="icon-btn"
                  aria-label={t('rhythmSettings.beatMoveDown', { index })}
                  disabled={disabled || index === beats.length}
                  onClick={() => move(at, 1)}
                >
                  ↓
                </button>
                <button
                  type="button"
                  className="icon-btn"
                  aria-label={t('rhythmSettings.beatDelete', { index })}
                  disabled={disabled || beats.length === 1}
                  onClick={() => setBeats(beats.toSpliced(at, 1))}
                >
                  <Icon name="close" className="s14" />
                </button>
              </span>
            </div>
          )
        })}
        <button
          type="button"
          className="add add-beat"
          disabled={disabled || beats.length >= MAX_BEATS}
          onClick={() => setBeats([...beats, { name: t('rhythmSettings.work'), minutes: 25, rest: false }])}
        >
          {t('rhythmSettings.beat')}
        </button>
      </div>
      <Tick
        label={t('rhythmSettings.repeatFromTheBeginning')}
        checked={draft.repeat}
        disabled={disabled}
        onChange={repeat => onChange({ ...draft, repeat })}
      />
      <label className="advance">
        {t('rhythmSettings.whenTimeRunsOut')}
        <select
          className="pick"
          disabled={disabled}
          value={draft.advance}
          onChange={({ target }) =>
            onChange({ ...draft, advance: target.value === 'auto' ? 'auto' : 'manual' })
          }
        >
          <option value="manual">{advanceLabel('manual')}</option>
          <option value="auto">{advanceLabel('auto')}</option>
        </select>
      </label>
      <p className="sum">{summarize(draft, uiLocale())}</p>

      {conflict !== undefined && (
        <div className="clash-now">
          <p>
            {t('rhythmSettings.current')}
            {conflict ? conflict.name : t('rhythmSettings.deletedRhythm')}
          </p>
          {conflict && (
            <>
              <p className="sum">{conflict.beats.map(beatLabel).join(' · ')}</p>
              <p className="sum">
                {t(conflict.repeat ? 'common.repeat' : 'rhythmSettings.once')} ·{' '}
                {advanceLabel(conflict.advance)}
              </p>
              <button type="button" className="btn" onClick={() => onRebase(conflict)}>
                {t('rhythmSettings.useCurrentVersionAsBaseKeepMyDraft')}
              </button>
            </>
          )}
          <button type="button" className="btn" onClick={() => onRebase(null)}>
            {t('rhythmSettings.saveMyDraftAsANewRhythm')}
          </button>
        </div>
      )}

      <div className="acts">
        {!preset && (
          <button type="submit" className="btn main l" disabled={busy || conflict !== undefined}>
            {t('common.save')}
          </button>
        )}
        {(preset || saved) && (
          <button type="button" className="btn l" disabled={busy} onClick={onDuplicate}>
            {t('rhythmSettings.duplicate')}
          </button>
        )}
        <button type="button" className="btn l" disabled={busy} onClick={onClose}>
          {t(preset ? 'common.close' : 'rhythmSettings.cancelEditing')}
        </button>
        <span className="grow" />
        {saved && (
          <ConfirmButton
            className="btn bare late l"
            label={t('common.delete')}
            armedLabel={t('workspaceDetail.confirmDelete')}
            disabled={busy || conflict !== undefined}
            onConfirm={onDelete}
          />
        )}
      </div>
    </form>
  )
}

const advanceLabel = (advance: Rhythm['advance']): string =>
  t(advance === 'auto' ? 'common.advanceAutomatically' : 'common.advanceManually')

const beatLabel = ({ name, minutes, rest }: Beat): string =>
  `${name} ${minutes}${t('common.min')}${rest ? t('common.rest') : ''}`
