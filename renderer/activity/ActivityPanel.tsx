import { Notice } from '../ui/Notice.tsx'
import { ActivityHistory } from './ActivityHistory.tsx'
import { BrowserConnections } from './BrowserConnections.tsx'
import { ExcerptPermissions } from './ExcerptPermissions.tsx'
import { Exclusions } from './Exclusions.tsx'
import { RecordingControls } from './RecordingControls.tsx'
import { useActivity } from './use-activity.ts'
import './activity.css'

/** The settings section that controls activity recording on this device, and shows what was recorded. */
export function ActivityPanel() {
  const activity = useActivity()
  const { notice, error } = activity
  return (
    <div className="activity">
      <RecordingControls activity={activity} />
      <Exclusions activity={activity} />
      <BrowserConnections activity={activity} />
      <ExcerptPermissions activity={activity} />
      <ActivityHistory activity={activity} />
      <footer>
        {notice && <Notice>{notice}</Notice>}
        {error && <Notice wrong>{error}</Notice>}
      </footer>
    </div>
  )
}
