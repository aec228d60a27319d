import { runs } from '#main/ipc/channel.ts'
import type { UiLanguage } from '#shared/language/locale.ts'
import { type Appearance, type DeviceSettings, isSettingValue } from '#shared/records/device-settings.ts'
import type { UpdateState } from '#shared/records/updates.ts'
import type { DeviceSetting } from './settings.ts'

export interface DeviceChannelDeps {
  updates: { status(): UpdateState; check(): Promise<void>; install(): Promise<void> }
  appearance: DeviceSetting<Appearance>
  language: DeviceSetting<UiLanguage>
}

/** Whether a request comes with the arguments that it takes: one valid value to set, otherwise none. */
export function admitsArguments(request: string, args: unknown[]): boolean {
  const [name, action] = request.split(':')
  if (action !== 'set') return args.length === 0
  return args.length === 1 && isSettingValue(name as keyof DeviceSettings, args[0])
}

/** The requests for what belongs to this device, whoever is signed in. */
export const deviceChannels = ({ updates, appearance, language }: DeviceChannelDeps) => ({
  updates: {
    status: runs(() => updates.status(), { whileLeaving: true }),
    check: runs(() => updates.check()),
    install: runs(() => updates.install()),
  },
  appearance: settingChannels(appearance),
  language: settingChannels(language),
})

const settingChannels = <Value>(setting: DeviceSetting<Value>) => ({
  get: runs(() => setting.get(), { whileLeaving: true }),
  set: runs((value: Value) => setting.set(value)),
})
