import { runs } from '#main/ipc/channel.ts'
import { isUiLanguage, type UiLanguage } from '#shared/language/locale.ts'
import { APPEARANCES, type Appearance } from '#shared/records/device-settings.ts'
import type { UpdateState } from '#shared/records/updates.ts'
import type { DeviceSetting } from './settings.ts'

export interface DeviceChannelDeps {
  updates: { status(): UpdateState; check(): Promise<void>; install(): Promise<void> }
  appearance: DeviceSetting<Appearance>
  language: DeviceSetting<UiLanguage>
}

/** Whether a setting is offered a value that it can take, and nothing else. */
const oneOf =
  (isChoice: (value: unknown) => boolean) =>
  ([choice, ...rest]: unknown[]) =>
    rest.length === 0 && isChoice(choice)

const isAppearance = (value: unknown) => APPEARANCES.includes(value as Appearance)

/** The arguments with which a request may come; those that aren't named take none. */
export const admittedArguments: Record<string, (args: unknown[]) => boolean> = {
  'appearance:set': oneOf(isAppearance),
  'language:set': oneOf(isUiLanguage),
}

/** What belongs to this device, whoever is signed in. */
export const deviceChannels = ({ updates, appearance, language }: DeviceChannelDeps) => ({
  updates: {
    status: runs(() => updates.status(), { whileLeaving: true }),
    check: runs(() => updates.check()),
    install: runs(() => updates.install()),
  },
  appearance: {
    get: runs(() => appearance.get(), { whileLeaving: true }),
    set: runs((choice: Appearance) => appearance.set(choice)),
  },
  language: {
    get: runs(() => language.get(), { whileLeaving: true }),
    set: runs((choice: UiLanguage) => language.set(choice)),
  },
})
