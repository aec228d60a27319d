import { readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { writeFileAtomicallySync } from '#main/files/write-atomically.ts'
import type { UiLanguage } from '#shared/language/locale.ts'
import { refusal } from '#shared/language/refusal.ts'
import {
  type Appearance,
  DEVICE_SETTINGS,
  type DeviceSettings,
  isSettingValue,
  type TrayDisplay,
} from '#shared/records/device-settings.ts'

/** A setting of this device, stored in `appearance.json` together with the others. */
export interface DeviceSetting<Value> {
  get(): Value
  /** Answers the stored value; when it can't be stored, it throws and the old value stays. */
  set(value: Value): Value
}

export function deviceAppearance(
  file: string,
  theme: { themeSource: Appearance },
): DeviceSetting<Appearance> {
  const stored = storedSetting(file, 'appearance')
  theme.themeSource = stored.get()
  return {
    get: () => theme.themeSource,
    set(value) {
      theme.themeSource = stored.set(value)
      return value
    },
  }
}

/** Windows and menus use the language chosen at launch; a change takes effect at the next one. */
export const deviceLanguage = (file: string): DeviceSetting<UiLanguage> => storedSetting(file, 'language')

export function deviceTrayDisplay(file: string): DeviceSetting<TrayDisplay> {
  const stored = storedSetting(file, 'trayDisplay')
  let kept = stored.get()
  return {
    get: () => kept,
    set(value) {
      kept = stored.set(value)
      return value
    },
  }
}

/** A setting that is read from the file each time. */
function storedSetting<Name extends keyof DeviceSettings>(
  file: string,
  name: Name,
): DeviceSetting<DeviceSettings[Name]> {
  return {
    get() {
      const value = readSettings(file)[name]
      return isSettingValue(name, value) ? value : (DEVICE_SETTINGS[name][0] as DeviceSettings[Name])
    },
    set(value) {
      writeSetting(file, name, value)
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
