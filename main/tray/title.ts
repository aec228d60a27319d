import { uiLocale } from '#shared/language/locale.ts'
import type { TrayDisplay } from '#shared/records/device-settings.ts'
import type { RhythmRun } from '#shared/records/rhythm.ts'
import { elapsedMs, recordingLabel, type Session } from '#shared/records/session.ts'
import { formatElapsed, localizeRhythm, rhythmLabel } from '#shared/rhythm/labels.ts'
import { positionAt } from '#shared/rhythm/position.ts'

/** The text for a running session in the menu bar, kept short. */
export function sessionTitle(
  session: Session,
  run: RhythmRun | null,
  display: TrayDisplay,
  now: number,
): string {
  const label = recordingLabel(session)
  const characters = [...label]
  const short = characters.length > 40 ? `${characters.slice(0, 39).join('')}…` : label
  const time = `${short} ${formatElapsed(elapsedMs(session, now))}`
  if (display === 'session' || run?.sessionId !== session.id) return time
  const rhythm = beatTitle(run, now)
  return display === 'rhythm' ? rhythm : `${time} · ${rhythm}`
}

/** The beat's name and remaining time only. */
function beatTitle(run: RhythmRun, now: number): string {
  const localized = { ...run, set: localizeRhythm(run.set, uiLocale()) }
  return rhythmLabel(localized, positionAt(localized, now), uiLocale())
    .replace(' · ', ' ')
    .replace(/ (남음|left)$/, '')
}
