import { refusal } from '#shared/language/refusal.ts'

export interface NoteRange {
  start: number
  end: number
}

/** The text that a range names in a note's markdown copy; offsets count UTF-16 units. */
export function noteRange(body: string, { start, end }: NoteRange): NoteRange & { text: string } {
  const inside =
    Number.isSafeInteger(start) &&
    Number.isSafeInteger(end) &&
    start >= 0 &&
    start < end &&
    end <= body.length &&
    !splitsPair(body, start) &&
    !splitsPair(body, end)
  if (!inside) throw refusal('selectTheTextToExtractAgain')
  const text = body.slice(start, end)
  if (!text.trim()) throw refusal('selectTextToExtract')
  return { start, end, text }
}

/** Whether an offset is inside a surrogate pair. */
const splitsPair = (text: string, at: number) =>
  /^[\uD800-\uDBFF][\uDC00-\uDFFF]$/.test(text.slice(Math.max(0, at - 1), at + 1))
