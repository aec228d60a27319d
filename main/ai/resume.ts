import type { ResumeAction, ResumeContext, ResumeOffer, ResumeResult } from '#shared/records/ai.ts'
import { aiUnavailable } from './unavailable.ts'

/** Helps to take a vesk's work up again. */
export interface Resume {
  context(workspaceId: string): Promise<ResumeContext>
  prepare(workspaceId: string, action: ResumeAction): Promise<ResumeOffer>
  generate(workspaceId: string, offerId: string): Promise<ResumeResult>
}

export const unavailableResume: Resume = {
  context: aiUnavailable,
  prepare: aiUnavailable,
  generate: aiUnavailable,
}
