import type { CaptureDestination, CaptureDraft } from '#shared/records/ai.ts'

/** Whether this build can suggest where a thought belongs. */
export const SUGGESTS_DESTINATIONS = false

export interface CaptureClassificationPanelProps {
  /** The line as it was when the panel opened. */
  draft: CaptureDraft
  /** Null: no vesk. */
  onApply: (destination: CaptureDestination | null) => void
  onClose: () => void
}

/** Suggests where a captured thought belongs. */
export const CaptureClassificationPanel = (_: CaptureClassificationPanelProps) => null
