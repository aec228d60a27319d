import { calls, runs } from '#main/ipc/channel.ts'
import type { RhythmRun } from '#shared/records/rhythm.ts'
import type { RhythmService } from './rhythm-service.ts'

export interface RhythmChannelDeps {
  rhythm: RhythmService
  refreshSessionDisplay(): Promise<void>
}

export function rhythmChannels({ rhythm, refreshSessionDisplay }: RhythmChannelDeps) {
  const displayed = { changes: ['kv'], settled: refreshSessionDisplay } as const
  return {
    rhythm: {
      list: calls(rhythm, 'list'),
      current: calls(rhythm, 'current'),
      start: calls(rhythm, 'start', displayed),
      next: runs((seen: RhythmRun) => rhythm.change(seen, false), displayed),
      stop: runs((seen: RhythmRun) => rhythm.change(seen, true), displayed),
      save: calls(rhythm, 'save', { changes: ['rhythms'] }),
      remove: calls(rhythm, 'remove', { changes: ['rhythms'] }),
    },
  }
}
