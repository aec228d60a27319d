import type { UiLanguage } from '#shared/language/locale.ts'

export const APPEARANCES = ['system', 'light', 'dark'] as const
export type Appearance = (typeof APPEARANCES)[number]

/** What the menu bar or the tray says beside the icon. */
export type TrayDisplay = 'session' | 'rhythm' | 'both'

/** What a device keeps for itself, whoever is signed in. */
export interface DeviceSettings {
  appearance: Appearance
  language: UiLanguage
  trayDisplay: TrayDisplay
}
