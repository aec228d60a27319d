import type { accountChannels } from '#main/account/channels.ts'
import { activityChannels } from '#main/activity/channels.ts'
import { aiChannels } from '#main/ai/channels.ts'
import { boardChannels } from '#main/board/channels.ts'
import { browserChannels } from '#main/browser/channels.ts'
import { calendarChannels } from '#main/calendar/channels.ts'
import { planChannels } from '#main/calendar/plan/channels.ts'
import { scheduleChannels } from '#main/calendar/schedule/channels.ts'
import { conflictChannels } from '#main/conflicts/channels.ts'
import type { deviceChannels } from '#main/device/channels.ts'
import { draftChannels } from '#main/drafts/channels.ts'
import { floatingChannels } from '#main/floating/channels.ts'
import { imageChannels } from '#main/images/channels.ts'
import { itemChannels } from '#main/items/channels.ts'
import { rhythmChannels } from '#main/rhythms/channels.ts'
import { sessionChannels } from '#main/sessions/channels.ts'
import { tagChannels } from '#main/tags/channels.ts'
import { taskStateChannels } from '#main/task-states/channels.ts'
import { veskChannels } from '#main/vesks/channels.ts'
import { viewChannels } from '#main/views/channels.ts'
import { captureChannels } from '#main/windows/channels.ts'

type Deps<Topic extends (deps: never) => unknown> = Parameters<Topic>[0]

export type ProfileChannelDeps = Deps<typeof itemChannels> &
  Deps<typeof conflictChannels> &
  Deps<typeof veskChannels> &
  Deps<typeof boardChannels> &
  Deps<typeof imageChannels> &
  Deps<typeof aiChannels> &
  Deps<typeof sessionChannels> &
  Deps<typeof rhythmChannels> &
  Deps<typeof activityChannels> &
  Deps<typeof calendarChannels> &
  Deps<typeof scheduleChannels> &
  Deps<typeof planChannels> &
  Deps<typeof browserChannels> &
  Deps<typeof draftChannels> &
  Deps<typeof viewChannels> &
  Deps<typeof tagChannels> &
  Deps<typeof taskStateChannels> &
  Deps<typeof captureChannels> &
  Deps<typeof floatingChannels>

/** The requests that an open profile handles. */
export const profileChannels = (deps: ProfileChannelDeps) => ({
  ...itemChannels(deps),
  ...conflictChannels(deps),
  ...veskChannels(deps),
  ...boardChannels(deps),
  ...imageChannels(deps),
  ...aiChannels(deps),
  ...sessionChannels(deps),
  ...rhythmChannels(deps),
  ...activityChannels(deps),
  ...calendarChannels(deps),
  ...scheduleChannels(deps),
  ...planChannels(deps),
  ...browserChannels(deps),
  ...draftChannels(deps),
  ...viewChannels(deps),
  ...tagChannels(deps),
  ...taskStateChannels(deps),
  ...captureChannels(deps),
  ...floatingChannels(deps),
})

/** Every request of every window. */
export type Served = ReturnType<typeof deviceChannels> &
  ReturnType<typeof accountChannels> &
  ReturnType<typeof profileChannels>
