export interface ActivitySettings {
  enabled: boolean
  paused: boolean
  excludedApps: string[]
  excludedSites: string[]
  /** Apps whose document text may be read. */
  contentApps: string[]
  /** Web origins whose page text may be read. */
  contentOrigins: string[]
}

export type ActivityStatus =
  'off' | 'paused' | 'waiting' | 'locked' | 'recovering' | 'collecting' | 'unavailable'

export interface ActivityState {
  settings: ActivitySettings
  status: ActivityStatus
  reason: string | null
  retentionDays: number
  /** Paired browser extensions. */
  browsers: number
}

/** From included, to excluded; epoch milliseconds. */
export interface ActivityRange {
  from: number
  to: number
}

/** A part of a session in which the same window or tab stayed in front. */
export interface ActivityEntry {
  id: string
  sessionId: string
  sessionName: string
  deviceId: string
  segmentStart: string | null
  startedAt: number
  endedAt: number
  appId: string | null
  appName: string | null
  windowId: string | null
  title: string | null
  url: string | null
  source: 'native' | 'browser' | 'gap'
  reason: string | null
  idle: boolean
}

export interface ActivityContent {
  status: 'captured' | 'permission' | 'unsupported' | 'unavailable'
  body: string
  selection: string
  truncated: boolean
}

export interface StoredActivityContent extends ActivityContent {
  id: string
  activityId: string
  observedAt: number
  fingerprint: string
}
