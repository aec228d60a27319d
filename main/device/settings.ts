import { readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { writeFileAtomicallySync } from '#main/files/write-atomically.ts'
import { defaultLocale, isUiLanguage, type UiLanguage } from '#shared/language/locale.ts'
import { refusal } from '#shared/language/refusal.ts'
import {
  APPEARANCES,
  type Appearance,
  type DeviceSettings,
  type TrayDisplay,
} from '#shared/records/device-settings.ts'

/** A choice that belongs to this device, kept in `appearance.json` beside the others. */
export interface DeviceSetting<Value> {
  get(): Value
  /** Answers the stored value; when it can't be stored, the old one stays in force. */
  set(value: Value): Value
}

export function deviceAppearance(
  file: string,
  theme: { themeSource: Appearance },
): DeviceSetting<Appearance> {
  const { appearance } = readSettings(file)
  theme.themeSource = APPEARANCES.includes(appearance as Appearance) ? (appearance as Appearance) : 'system'
  return {
    get: () => theme.themeSource,
    set(value) {
      writeSetting(file, 'appearance', value)
      theme.themeSource = value
      return value
    },
  }
}

/** Windows and menus speak the language of the launch; another choice waits for the next one. */
export const deviceLanguage = (file: string): DeviceSetting<UiLanguage> => ({
  get() {
    const { language } = readSettings(file)
    return isUiLanguage(language) ? language : defaultLocale
  },
  set(value) {
    writeSetting(file, 'language', value)
    return value
  },
})

export function deviceTrayDisplay(file: string): DeviceSetting<TrayDisplay> {
  const { trayDisplay } = readSettings(file)
  let kept: TrayDisplay = trayDisplay === 'session' || trayDisplay === 'rhythm' ? trayDisplay : 'both'
  return {
    get: () => kept,
    set(value) {
      writeSetting(file, 'trayDisplay', value)
      kept = value
      return value
    },
  }
}

function readSettings(file: string): { readonly [key in keyof DeviceSettings]?: unknown } {
  try {
    const value = JSON.parse(readFileSync(file, 'utf8'))
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? value : {}
  } catch {
    return {}
  }
}

function writeSetting<Key extends keyof DeviceSettings>(
  file: string,
  key: Key,
  value: DeviceSettings[Key],
): void {
  try {
    const settings = JSON.stringify({ ...readSettings(file), [key]: value })
    writeFileAtomicallySync(file, settings, { temporaryName: `${basename(file)}.tmp` })
  } catch {
    throw refusal(key === 'language' ? 'couldNotSaveTheLanguageSetting' : 'couldNotSaveTheAppearanceSetting')
  }
}
