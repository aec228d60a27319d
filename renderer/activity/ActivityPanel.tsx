import { useEffect } from 'react'
import type { LeaveCheck } from '../drafts/leave.ts'
import { Notice } from '../ui/Notice.tsx'
import { ActivityHistory } from './ActivityHistory.tsx'
import { BrowserConnections } from './BrowserConnections.tsx'
import { ExcerptPermissions } from './ExcerptPermissions.tsx'
import { Exclusions } from './Exclusions.tsx'
import { RecordingControls } from './RecordingControls.tsx'
import { useActivity } from './use-activity.ts'
import { useLists } from './use-lists.ts'
import './activity.css'

interface ActivityPanelProps {
  /** Registers the check that runs before the dialog leaves this section. Returns what unregisters it. */
  onLeaveReady: (check: LeaveCheck) => () => void
}

/** The settings section that controls activity recording on this device, and shows what was recorded. */
export function ActivityPanel({ onLeaveReady }: ActivityPanelProps) {
  const activity = useActivity()
  const { notice, error } = activity
  const lists = useLists(activity)
  useEffect(() => onLeaveReady(lists.check))
  return (
    <div ref={lists.place} className="activity">
      <RecordingControls activity={activity} />
      <Exclusions activity={activity} lists={lists} />
      <BrowserConnections activity={activity} />
      <ExcerptPermissions activity={activity} lists={lists} />
      <ActivityHistory activity={activity} />
      <footer>
        {notice && <Notice>{notice}</Notice>}
        {error && <Notice wrong>{error}</Notice>}
      </footer>
    </div>
  )
}
