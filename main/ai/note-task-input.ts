// Checks of the data that windows and the server send to `DesktopNoteTasks`.
import { NOTE_TASK_LIMIT } from '#shared/ai/note-tasks.ts'
import { jsonBytes } from '#shared/body/hash.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { NotePassage, NoteTaskChoice, NoteTaskOffer } from '#shared/records/ai.ts'
import { hasKeys, isText } from '#shared/records/reading.ts'

const MAX_CHOICES_BYTES = 65_536

export function readChoices(value: unknown): NoteTaskChoice[] {
  const fits =
    Array.isArray(value) &&
    value.length >= 1 &&
    value.length <= NOTE_TASK_LIMIT &&
    jsonBytes(value) <= MAX_CHOICES_BYTES
  if (!fits) throw refusal('checkTheTasksToAdd')
  if (!value.every(isChoice)) throw refusal('checkTheTaskTitlesAndSelectedPassages')
  if (new Set(value.map(({ start, end }) => `${start} ${end}`)).size < value.length) {
    throw refusal('selectEachPassageOnlyOnce')
  }
  return value
}

/**
 * The indexes of the candidates that the server chose. Its positions count from the start of the text that was sent.
 */
export function readChosen(answer: unknown, { candidates, offset }: NoteTaskOffer): number[] {
  if (!Array.isArray(answer) || answer.length > candidates.length || !answer.every(isPassage)) {
    throw refusal('couldNotVerifyTheAICandidates')
  }
  const indexes = answer.map(chosen =>
    candidates.findIndex(
      ({ start, end, text }) =>
        start === chosen.start + offset && end === chosen.end + offset && text === chosen.text,
    ),
  )
  if (indexes.includes(-1) || new Set(indexes).size < indexes.length) {
    throw refusal('theAICandidatesDoNotMatchTheSourceChoose')
  }
  return indexes
}

const isChoice = (value: unknown): value is NoteTaskChoice =>
  hasKeys(value, ['title', 'separate', 'start', 'end']) &&
  isText(value.title) &&
  value.title.trim() !== '' &&
  typeof value.separate === 'boolean' &&
  [value.start, value.end].every(Number.isSafeInteger)

const isPassage = (value: unknown): value is NotePassage =>
  hasKeys(value, ['start', 'end', 'text']) &&
  isText(value.text) &&
  [value.start, value.end].every(Number.isSafeInteger)
