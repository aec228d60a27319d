import type { AiUsage, NoteTaskChoice, NoteTaskOffer } from '#shared/records/ai.ts'
import { aiUnavailable } from './unavailable.ts'

/** Makes tasks from passages of a note. */
export interface NoteTasks {
  prepare(noteId: string, range: { start: number; end: number } | null): Promise<NoteTaskOffer>
  /** Answers the ids of the new tasks. */
  apply(id: string, choices: NoteTaskChoice[]): Promise<string[]>
  quote(id: string): Promise<{ id: string; usage: AiUsage }>
  /** Answers the places of the chosen passages among the offer's candidates. */
  suggest(id: string, offerId: string): Promise<number[]>
  release(id: string): Promise<void>
}

export const unavailableNoteTasks: NoteTasks = {
  prepare: aiUnavailable,
  apply: aiUnavailable,
  quote: aiUnavailable,
  suggest: aiUnavailable,
  release: async () => {},
}
