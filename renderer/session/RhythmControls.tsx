import { memo, useId } from 'react'
import { uiLocale } from '#shared/language/locale.ts'
import { t } from '#shared/language/translate.ts'
import type { Beat, CurrentRhythm, Rhythm, RhythmRun } from '#shared/records/rhythm.ts'
import type { Session } from '#shared/records/session.ts'
import { rhythmLabel, summarize } from '#shared/rhythm/labels.ts'
import { positionAt, type RhythmPosition } from '#shared/rhythm/position.ts'
import { Icon } from '../ui/Icon.tsx'
import { Menu, MenuItem } from '../ui/Menu.tsx'
import { Notice } from '../ui/Notice.tsx'
import { useRefocus } from '../ui/use-refocus.ts'
import { displayRhythm } from '../view/rhythm.ts'
import { useNow } from './clock.tsx'
import { type SessionRhythm, useRhythm } from './use-rhythm.ts'
import './rhythm.css'

interface RhythmControlsProps {
  rhythm: SessionRhythm
  /** For the floating timer: with a disc, and without the link to the settings. */
  floating?: boolean
  disabled?: boolean
  /** Opens the rhythm settings, with a new rhythm if `create` is true. */
  onManage?: (create: boolean) => void
}

/** The controls of a session's rhythm, which alternates work and breaks. */
export function RhythmControls({
  rhythm,
  floating = false,
  disabled = false,
  onManage,
}: RhythmControlsProps) {
  const { sessionId, run, last, sets, busy, error } = rhythm
  const place = useId()
  const refocus = useRefocus()
  async function change(operation: () => Promise<CurrentRhythm>) {
    await rhythm.change(operation)
    refocus(() => document.getElementById(place)?.querySelector('button'))
  }
  const off = busy || disabled
  const start = ({ id }: Rhythm) => change(() => orvanel.rhythm.start(sessionId, id))
  const shownError = error && <Notice wrong>{error}</Notice>

  if (!run) {
    return (
      <>
        <span id={place} className="rhythm-keys">
          <button
            type="button"
            className="btn bare"
            disabled={off || !last}
            onClick={() => last && start(last)}
          >
            <span className="cut">
              {t('rhythmControls.rhythm')}
              {last ? displayRhythm(last).name : t('rhythmControls.loading')}
            </span>
          </button>
          <Menu
            className="btn bare"
            ariaLabel={t('rhythmControls.rhythmList')}
            label={<Icon name="down" className="s14" />}
          >
            {close => (
              <>
                {sets.map(set => (
                  <MenuItem
                    key={set.id}
                    close={close}
                    className="rhythm-set"
                    disabled={off}
                    onSelect={() => start(set)}
                  >
                    <b>{displayRhythm(set).name}</b>
                    <small>{summarize(displayRhythm(set), uiLocale())}</small>
                  </MenuItem>
                ))}
                {onManage && (
                  <>
                    <hr />
                    <MenuItem close={close} onSelect={() => onManage(true)}>
                      {t('rhythmControls.newRhythm')}
                    </MenuItem>
                    <MenuItem close={close} onSelect={() => onManage(false)}>
                      {t('rhythmControls.manageRhythms')}
                    </MenuItem>
                  </>
                )}
              </>
            )}
          </Menu>
        </span>
        {shownError}
      </>
    )
  }

  const set = displayRhythm(run.set)
  const shown = { ...run, set }
  const next = () => change(() => orvanel.rhythm.next(run))
  const stop = () => change(() => orvanel.rhythm.stop(run))

  if (floating) {
    return (
      <>
        <div id={place} className="beat-now">
          <BeatNow run={shown} />
          {set.advance === 'manual' && (
            <button type="button" className="btn bare" disabled={off} onClick={next}>
              {t('rhythmControls.next')}
            </button>
          )}
          <button
            type="button"
            className="icon-btn"
            aria-label={t('rhythmControls.stopRhythm')}
            disabled={off}
            onClick={stop}
          >
            <Icon name="close" className="s16" />
          </button>
        </div>
        {shownError}
      </>
    )
  }

  return (
    <>
      <BeatBar run={shown} />
      <span id={place} className="rhythm-keys">
        <Menu
          className="btn bare"
          disabled={off}
          label={
            <>
              <span className="cut">
                <span className="rhythm-word">{t('rhythmControls.rhythm')}</span>
                <RhythmLabel run={shown} />
              </span>
              <Icon name="down" className="s14" />
            </>
          }
        >
          {close => (
            <>
              {set.advance === 'manual' && (
                <MenuItem close={close} onSelect={next}>
                  {t('rhythmControls.next')}
                </MenuItem>
              )}
              <MenuItem close={close} onSelect={stop}>
                {t('rhythmControls.stopRhythm')}
              </MenuItem>
            </>
          )}
        </Menu>
      </span>
      {shownError}
    </>
  )
}

/** The rhythm in the floating timer. Only the main window shows its notifications. */
export const FloatingRhythm = ({ session, disabled }: { session: Session; disabled: boolean }) => (
  <RhythmControls rhythm={useRhythm(session)} floating disabled={disabled} />
)

const RhythmLabel = ({ run }: { run: RhythmRun }) =>
  rhythmLabel(run, positionAt(run, useNow()), uiLocale(), true)

/** The current beat and the next one, for the floating timer. */
function BeatNow({ run }: { run: RhythmRun }) {
  const { set } = run
  const position = positionAt(run, useNow())
  const beat = set.beats[position.index]!
  const following = set.beats[position.index + 1] ?? (set.repeat ? set.beats[0] : undefined)
  const label = rhythmLabel(run, position, uiLocale())
  return (
    <>
      <Disc label={label} left={leftOf(beat, position)} rest={beat.rest} />
      <div className="grow">
        <b>{label}</b>
        {following && !position.ended && (
          <div className="sum">
            {t('rhythmControls.next2')}
            {following.name} {following.minutes}
            {t('common.min')}
          </div>
        )}
      </div>
    </>
  )
}

function BeatBar({ run }: { run: RhythmRun }) {
  const { set } = run
  const position = positionAt(run, useNow())
  const { index, ended } = position
  // In steps of a few pixels, so that the bar doesn't change every second.
  const filled = Math.round(200 * (1 - leftOf(set.beats[index]!, position))) / 2
  return <Beats set={set} over={ended ? set.beats.length : index} filled={filled} />
}

/** The rhythm as a progress bar: work is thick, breaks are thin. */
const Beats = memo(({ set, over, filled }: { set: Rhythm; over: number; filled: number }) => (
  <div className="beats" role="img" aria-label={summarize(set, uiLocale())}>
    {set.beats.map((beat, index) => (
      <i
        // biome-ignore lint/suspicious/noArrayIndexKey: beats have no id
        key={index}
        className={beat.rest ? 'rest' : undefined}
        title={`${beat.name} ${beat.minutes}${t('common.min')}`}
        style={{
          flexGrow: beat.minutes,
          ['--f' as string]: `${index < over ? 100 : index === over ? filled : 0}%`,
        }}
      />
    ))}
  </div>
))

/** The remaining time of the beat, as a sector of a disc. */
const Disc = ({ label, left, rest }: { label: string; left: number; rest: boolean }) => (
  <svg className={`disc ${rest ? 'is-rest' : ''}`} viewBox="0 0 40 40" role="img" aria-label={label}>
    <circle className="ring" cx="20" cy="20" r="18.5" />
    {/* A circle whose stroke fills it, so that `strokeDasharray` can draw a sector. */}
    <circle className="left" cx="20" cy="20" r="7" pathLength="1" strokeDasharray={`${left} 1`} />
  </svg>
)

const leftOf = ({ minutes }: Beat, { remainingMs }: RhythmPosition): number =>
  remainingMs / (minutes * 60_000)
