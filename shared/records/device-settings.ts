import type { UiLanguage } from '#shared/language/locale.ts'

export const APPEARANCES = ['system', 'light', 'dark'] as const
export type Appearance = (typeof APPEARANCES)[number]

/** The text beside the icon in the menu bar or the tray. */
export type TrayDisplay = 'session' | 'rhythm' | 'both'

/** The settings of this device, whoever is signed in. */
export interface DeviceSettings {
  appearance: Appearance
  language: UiLanguage
  trayDisplay: TrayDisplay
}
