import type { ActivityService } from '#main/activity/activity-service.ts'
import type { RhythmService } from '#main/rhythms/rhythm-service.ts'
import type { SessionService } from '#main/sessions/session-service.ts'
import { logFailure } from '#shared/log.ts'
import type { RhythmRun } from '#shared/records/rhythm.ts'
import type { Session } from '#shared/records/session.ts'

export interface SessionDisplayDeps {
  sessions: Pick<SessionService, 'active'>
  rhythm: Pick<RhythmService, 'current'>
  activity: Pick<ActivityService, 'interrupt' | 'tick'>
  show(session: Session | null, run: RhythmRun | null): void
}

/** Shows the running session in the tray and the floating timer; called after every write that may have changed it. */
export function sessionDisplay({ sessions, rhythm, activity, show }: SessionDisplayDeps) {
  let latest = 0
  return async function refresh(): Promise<void> {
    activity.interrupt()
    activity.tick().catch(logFailure('activity sample'))
    const refresh = ++latest
    try {
      const session = await sessions.active()
      const { run } = await rhythm.current()
      // An earlier refresh may finish later, with outdated data.
      if (refresh === latest) show(session, run)
    } catch (error) {
      console.error('[orvanel] 메뉴 막대 세션을 갱신하지 못했습니다:', error)
    }
  }
}
