import { t } from '#shared/language/translate.ts'
import type { LeaveCheck } from '../drafts/leave.ts'

export interface RhythmSettingsProps {
  /** Starts with a new rhythm in the editor. */
  create?: boolean
  /** Hands over the check that the settings run before they leave this section; the answer takes it back. */
  onLeaveReady: (check: LeaveCheck) => () => void
}

/** The library of rhythms. */
export const RhythmSettings = (_: RhythmSettingsProps) => <h2>{t('common.rhythms')}</h2>
