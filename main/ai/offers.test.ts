import { expect, test } from 'vitest'
import { canRequest } from '#shared/ai/usage.ts'
import type { AiUsage } from '#shared/records/ai.ts'
import { ME, openTestAi, type TestAi } from '#tests/support/ai.ts'
import { buildAi } from './build.ts'

interface Feature {
  path: string
  /** Opens a panel, up to the user's consent. */
  open(ai: TestAi, noteId: string): Promise<{ usage: AiUsage; agree(): Promise<unknown> }>
}

const features: Feature[] = [
  {
    path: '/ai/resume/select',
    async open({ resume, vesk }) {
      const { id, usage } = await resume.prepare(vesk, 'select')
      return { usage, agree: () => resume.generate(vesk, id) }
    },
  },
  {
    path: '/ai/note-tasks',
    async open({ noteTasks }, noteId) {
      const offer = await noteTasks.prepare(noteId, null)
      const { id, usage } = await noteTasks.quote(offer.id)
      return { usage, agree: () => noteTasks.suggest(offer.id, id) }
    },
  },
  {
    path: '/ai/capture-classification',
    async open({ captureClassification }) {
      const { id, usage } = await captureClassification.prepare({ kind: 'task', text: '표지 사진 고르기' })
      return { usage, agree: () => captureClassification.suggest(id) }
    },
  },
]

test.each(features)(
  'an answer of $path that was lost with the last credit can be had after a restart',
  async ({ path, open }) => {
    const ai = await openTestAi()
    await ai.items.create({ title: '표지 시안', workspaceId: ai.vesk })
    const note = await ai.items.create({ kind: 'note', title: '회의', body: '인쇄소에 전화하기' })
    ai.cloud.setCredits(ME, { used: 99 })
    void ai.cloud.faults.dropAnswer(path)
    await expect((await open(ai, note.id)).agree()).rejects.toThrow('응답을 받지 못했습니다')

    const restarted = { ...ai, ...buildAi(ai.deps) }
    const { usage, agree } = await open(restarted, note.id)
    expect([usage.used, canRequest(usage)]).toEqual([100, true])
    await agree()
    expect(ai.charged()).toEqual([1])
    // Once it has been seen, the same question is another request.
    expect(canRequest((await open(restarted, note.id)).usage)).toBe(false)
  },
)
