import { calls } from '#main/ipc/channel.ts'
import type { AiServices } from './build.ts'

const foreground = { foreground: true } as const

export const aiChannels = ({ backgroundAi, resume, captureClassification, noteTasks }: AiServices) => ({
  backgroundAi: {
    usage: calls(backgroundAi, 'usage', foreground),
    context: calls(backgroundAi, 'context', foreground),
    current: calls(backgroundAi, 'current', foreground),
    generate: calls(backgroundAi, 'generate', foreground),
    apply: calls(backgroundAi, 'apply', foreground),
  },
  resume: {
    context: calls(resume, 'context'),
    prepare: calls(resume, 'prepare', foreground),
    generate: calls(resume, 'generate', foreground),
  },
  captureClassification: {
    prepare: calls(captureClassification, 'prepare', foreground),
    suggest: calls(captureClassification, 'suggest', foreground),
    release: calls(captureClassification, 'release'),
  },
  noteTasks: {
    prepare: calls(noteTasks, 'prepare'),
    apply: calls(noteTasks, 'apply', { changes: ['items'] }),
    quote: calls(noteTasks, 'quote', foreground),
    suggest: calls(noteTasks, 'suggest', foreground),
    release: calls(noteTasks, 'release'),
  },
})
