import { calls } from '#main/ipc/channel.ts'
import type { AiServices } from './build.ts'

/**
 * For paid requests, which a leave waits for. It doesn't wait for those that only read, since a server may
 * never answer.
 */
const foreground = { foreground: true } as const

export const aiChannels = ({ backgroundAi, resume, captureClassification, noteTasks }: AiServices) => ({
  backgroundAi: {
    usage: calls(backgroundAi, 'usage'),
    context: calls(backgroundAi, 'context'),
    current: calls(backgroundAi, 'current'),
    generate: calls(backgroundAi, 'generate', foreground),
    apply: calls(backgroundAi, 'apply', foreground),
  },
  resume: {
    context: calls(resume, 'context'),
    prepare: calls(resume, 'prepare'),
    generate: calls(resume, 'generate', foreground),
  },
  captureClassification: {
    prepare: calls(captureClassification, 'prepare'),
    suggest: calls(captureClassification, 'suggest', foreground),
    release: calls(captureClassification, 'release'),
  },
  noteTasks: {
    prepare: calls(noteTasks, 'prepare'),
    apply: calls(noteTasks, 'apply', { changes: ['items'] }),
    quote: calls(noteTasks, 'quote'),
    suggest: calls(noteTasks, 'suggest', foreground),
    release: calls(noteTasks, 'release'),
  },
})
