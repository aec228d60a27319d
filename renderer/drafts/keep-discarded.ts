import { logFailure } from '#shared/log.ts'

/** Keeps what the user has discarded among this device's drafts. Unlike lost input, it causes no notice at a start. */
export function keepDiscarded(label: string, value: object): void {
  orvanel.drafts
    .save(crypto.randomUUID(), label, JSON.stringify(value), true)
    .catch(logFailure('keeping discarded words'))
}
