import type { CaptureClassification, CaptureClassificationOffer, CaptureDraft } from '#shared/records/ai.ts'
import { aiUnavailable } from './unavailable.ts'

/** Suggests where a captured thought belongs. */
export interface CaptureClassifier {
  prepare(draft: CaptureDraft): Promise<CaptureClassificationOffer>
  suggest(id: string): Promise<CaptureClassification>
  release(id: string): Promise<void>
}

export const unavailableCaptureClassifier: CaptureClassifier = {
  prepare: aiUnavailable,
  suggest: aiUnavailable,
  release: async () => {},
}
