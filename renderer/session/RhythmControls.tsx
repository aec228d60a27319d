export interface RhythmControlsProps {
  sessionId: string
  /** The session's clock, moving every second. */
  now: number
  /** Whether the bell rings here. */
  armed?: boolean
  /** Inside the floating timer. */
  floating?: boolean
  disabled?: boolean
  /** Opens the settings on the rhythms, on a new one when `create` is true. */
  onManage?: (create: boolean) => void
}

/** The rhythm beside the running session. */
export const RhythmControls = (_: RhythmControlsProps) => null
