import type { ResourceView } from '#shared/records/workspace.ts'

export interface ImageCardProps {
  workspaceId: string
  resource: ResourceView
  /** Without this, a click opens the file with the system. */
  onOpen?: () => void
  /** Large, with buttons that open and float it. */
  expanded?: boolean
}

/** A picture file of a vesk. */
export const ImageCard = ({ resource }: ImageCardProps) => <p className="cut">{resource.label}</p>
