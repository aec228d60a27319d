import { calls } from '#main/ipc/channel.ts'
import type { Draft } from '#shared/records/draft.ts'

export interface DraftChannelDeps {
  drafts: {
    list(): Promise<Draft[]>
    /** Null deletes the draft. */
    save(id: string, label: string, content: string | null, known?: true): Promise<void>
    countLeft(): Promise<number>
    acknowledge(): Promise<void>
  }
}

export const draftChannels = ({ drafts }: DraftChannelDeps) => ({
  drafts: {
    list: calls(drafts, 'list'),
    countLeft: calls(drafts, 'countLeft'),
    acknowledge: calls(drafts, 'acknowledge'),
    save: calls(drafts, 'save', {
      changes: ['local_drafts'],
      foreground: true,
      whileLeaving: true,
    }),
  },
})
