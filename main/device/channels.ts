import { runs } from '#main/ipc/channel.ts'
import { isUiLanguage, type UiLanguage } from '#shared/language/locale.ts'
import { APPEARANCES, type Appearance } from '#shared/records/device-settings.ts'
import type { UpdateState } from '#shared/records/updates.ts'

export interface DeviceChannelDeps {
  updates: { status(): UpdateState; check(): Promise<void>; install(): Promise<void> }
  appearance: DeviceSetting<Appearance>
  language: DeviceSetting<UiLanguage>
}

interface DeviceSetting<Value> {
  get(): Value
  /** Answers the stored value. */
  set(value: Value): Value
}

/** What belongs to this device, whoever is signed in: asked by the main window, with or without a profile. */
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

/** The arguments that each request admits; anything else never reaches it. */
export const admits = {
  'appearance:set': ([choice, ...rest]: unknown[]) =>
    rest.length === 0 && APPEARANCES.includes(choice as Appearance),
  'language:set': ([choice, ...rest]: unknown[]) => rest.length === 0 && isUiLanguage(choice),
}
