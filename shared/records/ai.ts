/** What one request of a feature costs, and what is left of the account's allowance. */
export interface AiUsage {
  enabled: boolean
  limit: number
  used: number
  reserved: number
  cost: number
  /** Identifies this price and balance; the paid request sends it back. */
  quote: string
  resetsAt: string
  reason: string | null
}

export interface BackgroundPrompt {
  purpose: string
  time: string
  style: 'photo' | 'illustration'
  mood: string
}

/** The server's answer about one picture. */
export interface BackgroundGeneration {
  id: string
  cost: number
  state: 'pending' | 'succeeded' | 'failed'
  /** A JPEG data URL. */
  image: string | null
  error: string | null
}

/** A vesk's last generation, as this device keeps it. */
export interface BackgroundDraft extends BackgroundGeneration {
  input: BackgroundPrompt
  quote: string
}

/** A vesk's recent records, which help the user resume work. */
export interface ResumeContext {
  /** Changes whenever any of the data that was read changes. */
  revision: string
  workspaceId: string
  workspaceName: string
  sessions: ResumeSession[]
  itemsLimited: boolean
  items: ResumeItem[]
}

export interface ResumeSession {
  id: string
  name: string
  startedAt: string
  stoppedAt: string
  group: boolean
  /** Started on this device; other devices don't have its materials. */
  local: boolean
  log: string
  truncated: boolean
  materialsLimited: boolean
  materials: ResumeMaterial[]
}

export interface ResumeMaterial {
  id: string
  app: string
  title: string
  url: string | null
  lastSeenAt: number
  excerpt: {
    id: string
    observedAt: number
    status: string
    body: string
    selection: string
    truncated: boolean
  } | null
}

export interface ResumeItem {
  id: string
  kind: 'task' | 'note'
  title: string
  body: string
  updatedAt: string
  status: 'todo' | 'in_progress' | 'waiting' | 'done' | 'recurring' | null
  stateName?: string
  truncated: boolean
}

export type ResumeAction = 'select' | 'explain'

export interface ResumeEvidence {
  id: string
  kind: 'session' | 'group_session' | 'current_task' | 'current_note' | 'activity' | 'excerpt'
  text: string
  title?: string
  url?: string
  truncated?: boolean
  status?: 'todo' | 'in_progress' | 'waiting' | 'done' | 'recurring'
  stateName?: string
}

export interface ResumeInput {
  workspace: string
  language: 'ko' | 'en'
  evidence: ResumeEvidence[]
}

export interface ResumeOffer {
  id: string
  revision: string
  input: ResumeInput
  usage: AiUsage
  action: ResumeAction
  taskId: string | null
}

export interface ResumeNote {
  kind: 'record' | 'current' | 'reference'
  text: string
  evidenceIds: string[]
}

export type ResumeResult =
  { action: 'select'; taskId: string | null } | { action: 'explain'; notes: ResumeNote[] }

/** A passage of a note, by its place in the note's body. */
export interface NotePassage {
  start: number
  end: number
  text: string
}

export interface NoteTaskCandidate extends NotePassage {
  /** The text without markdown marks. */
  plain: string
  /** Tasks already made from the same text; `exact` when from this very position. */
  existing: { id: string; title: string; exact: boolean }[]
}

export interface NoteTaskOffer {
  id: string
  noteId: string
  title: string
  body: string
  offset: number
  revision: string
  selection: NoteTaskCandidate | null
  candidates: NoteTaskCandidate[]
}

export interface NoteTaskInput {
  title: string
  body: string
}

export interface NoteTaskChoice {
  title: string
  /** Create the task even though there is one from the same text. */
  separate: boolean
  start: number
  end: number
}

export interface CaptureDraft {
  kind: 'task' | 'note'
  text: string
}

/** A vesk, or one of its sections. */
export interface CaptureDestination {
  workspaceId: string
  workspaceName: string
  sectionId: string | null
  sectionName: string | null
}

export interface CaptureClassificationInput extends CaptureDraft {
  destinations: CaptureDestination[]
}

export interface CaptureClassificationOffer extends CaptureClassificationInput {
  id: string
  usage: AiUsage
}

/** Null: no destination fits clearly. */
export type CaptureClassification = { workspaceId: string; sectionId: string | null } | null
