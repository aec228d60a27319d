import { t } from '#shared/language/translate.ts'
import { logFailure } from '#shared/log.ts'
import { SerialQueue } from '#shared/serial-queue.ts'

/** One draft holds them all. With one for each line, the list in the settings would grow for years. */
const DRAFT_ID = '76012fe1-3d76-4ec5-8500-c11e2cbf2be7'

const MAX_LINES = 100

const queue = new SerialQueue()

/** Keeps a discarded line among this device's drafts, above those discarded before it. */
export function keepDiscardedLine(line: string): void {
  queue
    .run(async () => {
      const kept = (await orvanel.drafts.list()).find(({ id }) => id === DRAFT_ID)
      const lines = [line, ...(kept ? JSON.parse(kept.content) : [])].slice(0, MAX_LINES)
      await orvanel.drafts.save(DRAFT_ID, t('drafts.capture'), JSON.stringify(lines), true)
    })
    .catch(logFailure('keeping a discarded line'))
}
