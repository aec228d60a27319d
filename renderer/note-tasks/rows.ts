import type { NoteTaskCandidate, NoteTaskChoice } from '#shared/records/ai.ts'

/** A passage with the user's choices. */
export interface PassageRow extends NoteTaskCandidate {
  title: string
  checked: boolean
  /** Add a task even if this passage has one already. */
  separate: boolean
}

export const defaultTitle = ({ plain }: NoteTaskCandidate): string => plain.replace(/[\r\n]+/g, ' ')

export const initial = (passages: NoteTaskCandidate[]): PassageRow[] =>
  passages.map(passage => ({ ...passage, title: defaultTitle(passage), checked: false, separate: false }))

export const isDirty = (row: PassageRow): boolean => row.checked || row.title !== defaultTitle(row)

export const toChoice = ({ start, end, title, separate }: PassageRow): NoteTaskChoice => ({
  start,
  end,
  title,
  separate,
})
