import { uiLocale } from '#shared/language/locale.ts'
import type { Rhythm } from '#shared/records/rhythm.ts'
import { localizeRhythm } from '#shared/rhythm/labels.ts'

/** A rhythm with its translated name: the built-in ones are stored with Korean names. */
export const displayRhythm = (set: Rhythm): Rhythm => localizeRhythm(set, uiLocale())
