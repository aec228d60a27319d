import { refusal } from '../language/refusal.ts'
import type { ResumeAction, ResumeEvidence, ResumeInput, ResumeNote, ResumeResult } from '../records/ai.ts'
import { fieldsOf, hasKeys, isFilledUpTo, isText } from '../records/reading.ts'
import { resumeCandidates } from './resume-input.ts'

/** The evidence that each kind of note may cite. */
export const explanationKinds: Record<ResumeNote['kind'], ResumeEvidence['kind'][]> = {
  record: ['session', 'group_session'],
  current: ['current_task', 'current_note'],
  reference: ['activity', 'excerpt'],
}

/** Reads the server's answer, and refuses one that refers to anything but what was sent. */
export function readResumeResult(value: unknown, action: ResumeAction, input: ResumeInput): ResumeResult {
  const { action: answered, taskId, notes } = fieldsOf(value)
  if (answered !== action) throw refusal('couldNotVerifyTheResumeResponse')

  if (action === 'select') {
    const task = resumeCandidates(input).find(({ id }) => id === taskId)
    if (!hasKeys(value, ['action', 'taskId']) || (taskId !== null && !task)) {
      throw refusal('couldNotVerifyTheRecommendedTaskSSources')
    }
    return { action, taskId: task?.id ?? null }
  }

  const wellFormed =
    hasKeys(value, ['action', 'notes']) &&
    Array.isArray(notes) &&
    notes.length <= 3 &&
    notes.every(note => hasKeys(note, ['kind', 'text', 'evidenceIds']))
  if (!wellFormed) throw refusal('couldNotVerifyTheSummaryFormat')
  return { action, notes: notes.map(note => readNote(note, input)) }
}

function readNote(
  { kind, text, evidenceIds }: Record<string, unknown>,
  { evidence }: ResumeInput,
): ResumeNote {
  const readable =
    isNoteKind(kind) &&
    isFilledUpTo(text, 300) &&
    Array.isArray(evidenceIds) &&
    evidenceIds.length >= 1 &&
    evidenceIds.length <= 6 &&
    evidenceIds.every(id =>
      evidence.some(entry => entry.id === id && explanationKinds[kind].includes(entry.kind)),
    )
  if (!readable) throw refusal('couldNotVerifyTheSummarySources')
  return { kind, text, evidenceIds }
}

const isNoteKind = (value: unknown): value is ResumeNote['kind'] =>
  isText(value) && Object.hasOwn(explanationKinds, value)
