import { languages } from '#shared/language/locale.ts'

/** The settings of this device, whoever is signed in, each with its values; the first is the default. */
export const DEVICE_SETTINGS = {
  appearance: ['system', 'light', 'dark'],
  language: languages.map(({ code }) => code),
  /** The text beside the icon in the menu bar or the tray. */
  trayDisplay: ['both', 'session', 'rhythm'],
} as const

export type DeviceSettings = {
  -readonly [Name in keyof typeof DEVICE_SETTINGS]: (typeof DEVICE_SETTINGS)[Name][number]
}
export type Appearance = DeviceSettings['appearance']
export type TrayDisplay = DeviceSettings['trayDisplay']

export function isSettingValue<Name extends keyof DeviceSettings>(
  name: Name,
  value: unknown,
): value is DeviceSettings[Name] {
  return (DEVICE_SETTINGS[name] as readonly unknown[]).includes(value)
}
