export interface ResumePanelProps {
  workspaceId: string
  /** Changes when items or the running session changed: a reason to read again. */
  revision: string
  onOpenItem: (id: string) => void
}

/** What was done in a vesk lately, folded away until it is wanted. */
export const ResumePanel = (_: ResumePanelProps) => null
