import { jsonBytes, sha256Hex, utf8Length } from '../body/hash.ts'
import { refusal } from '../language/refusal.ts'
import type { NotePassage, NoteTaskInput, NoteTaskOffer } from '../records/ai.ts'
import type { Item } from '../records/item.ts'
import { hasKeys, isText } from '../records/reading.ts'

export const NOTE_TASK_LIMIT = 32
export const NOTE_TASK_STATE_BYTES = 24_000
export const NOTE_TASK_REQUEST_BYTES = 48_000
export const NOTE_TASK_MODEL = 'jev-1.13.0'
export const NOTE_TASK_CHANGED = 'theSourceChangedKeepYourDraftTitlesAndCheck'

export const noteRevision = sha256Hex

/** Identifies the state of a note, so that an outdated offer is noticed. Window and main process both compute it. */
export const revisionOfNote = ({ id, kind, title, body, workspaceId }: Item): string =>
  noteRevision(JSON.stringify([id, kind, title, body, workspaceId]))

/**
 * The only part of a note that is sent, and that the window shows for consent: the markdown, with its links'
 * addresses.
 */
export const noteTaskInput = ({ title, body }: NoteTaskOffer): NoteTaskInput => ({ title, body })

const LINE_PREFIX = /^\s*(?:(?:[-*]|\d+[.)])\s+)?(?:\[[ xX]\]\s*)?/

/** The sentences of a text, without list markers and checkboxes. The server must split the text in the same way. */
export function noteCandidates(text: string): NotePassage[] {
  if (utf8Length(text) > NOTE_TASK_STATE_BYTES) throw refusal('selectAShorterPassage')
  const segmenter = new Intl.Segmenter('ko', { granularity: 'sentence' })
  const candidates: NotePassage[] = []
  for (const line of text.matchAll(/[^\r\n]+/g)) {
    const prefix = LINE_PREFIX.exec(line[0])![0].length
    for (const { segment, index } of segmenter.segment(line[0].slice(prefix))) {
      const sentence = segment.trim()
      const start = line.index + prefix + index + segment.length - segment.trimStart().length
      if (sentence) candidates.push({ start, end: start + sentence.length, text: sentence })
    }
  }
  if (candidates.length > NOTE_TASK_LIMIT) throw refusal('youCanExtractUpTo32PassagesAtOnce')
  return candidates
}

export function readNoteTaskInput(value: unknown): NoteTaskInput {
  if (typeof value !== 'object' || value === null || Array.isArray(value))
    throw refusal('checkTheNoteContent')
  if (hasKeys(value, ['title', 'body']) && jsonBytes(value) <= NOTE_TASK_STATE_BYTES) {
    const { title, body } = value
    if (isText(title) && isText(body) && body.trim()) return { title, body }
  }
  throw refusal('checkTheNoteContentOrSelectAShorterPassage')
}

/**
 * Measures the request that the server will make of an input for its model, and refuses one that would be too
 * large. The questions are the server's own: only their sizes are known here.
 */
export function noteTaskRequest(note: NoteTaskInput) {
  const candidates = noteCandidates(note.body)
  if (candidates.length === 0) throw refusal('selectTextToExtract')
  const state = { note, candidates }
  const questions = candidates.reduce((sum, _, index) => sum + QUESTION_BYTES + 2 * String(index).length, 0)
  const bytes = FRAME_BYTES + jsonBytes(state) + questions + (candidates.length - 1)
  if (jsonBytes(state) > NOTE_TASK_STATE_BYTES || bytes > NOTE_TASK_REQUEST_BYTES) {
    throw refusal('selectAShorterPassageToSendToAI')
  }
  return { model: NOTE_TASK_MODEL, state, bytes }
}

/** The size of one question with its key, without the candidate's index, which occurs in it twice. */
const QUESTION_BYTES = 874
const FRAME_BYTES = 46
