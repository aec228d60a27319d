import { uiLocale } from '#shared/language/locale.ts'
import type { Rhythm } from '#shared/records/rhythm.ts'
import { localizeRhythm } from '#shared/rhythm/labels.ts'

/** A rhythm as the user reads it; the built-in ones are stored with Korean names. */
export const displayRhythm = (set: Rhythm): Rhythm => localizeRhythm(set, uiLocale())
