import { calls } from '#main/ipc/channel.ts'
import type { BackgroundAi } from './background-ai.ts'
import type { CaptureClassifier } from './capture-classification.ts'
import type { NoteTasks } from './note-tasks.ts'
import type { Resume } from './resume.ts'

export interface AiChannelDeps {
  backgroundAi: BackgroundAi
  resume: Resume
  captureClassification: CaptureClassifier
  noteTasks: NoteTasks
}

const foreground = { foreground: true } as const

export const aiChannels = ({ backgroundAi, resume, captureClassification, noteTasks }: AiChannelDeps) => ({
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
