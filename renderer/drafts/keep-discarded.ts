import { logFailure } from '#shared/log.ts'
import { SerialQueue } from '#shared/serial-queue.ts'

/** Keeps what the user has discarded among this device's drafts. Unlike lost input, it causes no notice at a start. */
export function keepDiscarded(label: string, value: object): void {
  orvanel.drafts
    .save(crypto.randomUUID(), label, JSON.stringify(value), true)
    .catch(logFailure('keeping discarded words'))
}

/** One draft holds all lines. With one for each, the list in the settings would grow for years. */
const LINES_ID = '76012fe1-3d76-4ec5-8500-c11e2cbf2be7'

const MAX_LINES = 100

const lines = new SerialQueue()

/** The same for a single line, such as users discard every day. It is shown above those discarded before it. */
export function keepDiscardedLine(label: string, line: string): void {
  lines
    .run(async () => {
      const kept = (await orvanel.drafts.list()).find(({ id }) => id === LINES_ID)
      const all = [line, ...(kept ? JSON.parse(kept.content) : [])].slice(0, MAX_LINES)
      await orvanel.drafts.save(LINES_ID, label, JSON.stringify(all), true)
    })
    .catch(logFailure('keeping a discarded line'))
}
