import type { WebContents } from 'electron'
import { runs, runsFor } from '#main/ipc/channel.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { FloatingTarget } from '#shared/records/floating.ts'

export interface FloatingChannelDeps {
  floating: {
    open(target: FloatingTarget): void
    context(sender: WebContents): { target: FloatingTarget; collapsed: boolean }
    collapse(sender: WebContents, collapsed: boolean): void
    close(sender: WebContents): void
    reveal(sender: WebContents, stopTimer: boolean): void
  }
  /** Refuses a target that doesn't exist. */
  readFloatingTarget(target: unknown): Promise<FloatingTarget>
  /** Refuses while the profile is being left. */
  assertOpen(): void
}

export const floatingChannels = ({ floating, readFloatingTarget, assertOpen }: FloatingChannelDeps) => ({
  floating: {
    open: runs(
      async (target: FloatingTarget) => {
        const found = await readFloatingTarget(target)
        assertOpen()
        floating.open(found)
      },
      { foreground: true },
    ),
    context: runsFor(sender => floating.context(sender)),
    collapse: runsFor((sender, collapsed: boolean) => {
      if (typeof collapsed !== 'boolean') throw refusal('floatingFold')
      floating.collapse(sender, collapsed)
    }),
    close: runsFor(sender => floating.close(sender)),
    reveal: runsFor((sender, stopTimer = false) => {
      if (typeof stopTimer !== 'boolean') throw refusal('floatingOpen')
      floating.reveal(sender, stopTimer)
    }),
  },
})
