import { imageResource } from '#shared/images/picture-file.ts'
import { cardKey, type VeskCard, type VeskCardKind } from '#shared/records/vesk-card.ts'
import { compareCode } from './position-keys.ts'
import type { VeskCardRow } from './vesk-card-repository.ts'

/** All data that determines the order of one board. Devices with the same rows derive the same order. */
export interface BoardInput {
  workspaceId: string
  rows: VeskCardRow[]
  sections: BoardSection[]
  notes: {
    id: string
    workspaceId: string | null
    kind: string
    createdAt: string
    deletedAt: string | null
  }[]
  images: { id: string; workspaceId: string; createdAt: string; deletedAt: string | null }[]
  files: BoardFile[]
  /** The ids of the saved views, which belong to no vesk. */
  taskViews: string[]
  noteViews: string[]
}

export interface BoardSection {
  id: string
  workspaceId: string
  sortOrder: number
  createdAt: string
}

interface BoardFile {
  id: string
  workspaceId: string
  kind: string
  target: string
  sortOrder: number
}

/** The cards of a board: the placed ones in their order, then the others by age. */
export function orderCards(input: BoardInput): VeskCard[] {
  const placed = placedRows(input).map(row => card(row.kind, row.refId, true))
  const held = new Set(placed.map(card => card.key))
  const taskList = card('tasks', null, false)
  return [
    ...(held.has(taskList.key) ? [] : [taskList]),
    ...placed,
    ...candidates(input).filter(card => !held.has(card.key)),
  ]
}

/**
 * The rows that place a card, in board order. If two devices placed the same card before they synced, the
 * older row counts. A row whose target is deleted is ignored.
 */
export function placedRows(input: BoardInput): VeskCardRow[] {
  const free = possibleKeys(input)
  return input.rows
    .filter(row => row.workspaceId === input.workspaceId && !row.deletedAt)
    .sort((a, b) => compareCode(a.createdAt, b.createdAt) || compareCode(a.id, b.id))
    .filter(row => free.delete(cardKey(row.kind, row.refId)))
    .sort((a, b) => compareCode(a.position, b.position) || compareCode(a.id, b.id))
}

/** The keys of all cards that the board can have. */
export const possibleKeys = (input: BoardInput): Set<string> =>
  new Set([
    cardKey('tasks', null),
    ...candidates(input).map(card => card.key),
    ...input.taskViews.map(id => cardKey('task_view', id)),
    ...input.noteViews.map(id => cardKey('note_view', id)),
  ])

/** The sections of all vesks, each vesk's in the order of their cards. */
export function orderedSections<Section extends BoardSection>(
  sections: readonly Section[],
  rows: VeskCardRow[],
): Section[] {
  const byVesk = Map.groupBy(sections, section => section.workspaceId)
  const rowsByVesk = Map.groupBy(rows, row => row.workspaceId)
  return [...byVesk].flatMap(([workspaceId, group]) => {
    const byId = new Map(group.map(section => [section.id, section]))
    const board = {
      ...{ workspaceId, rows: rowsByVesk.get(workspaceId) ?? [], sections: group },
      ...{ notes: [], images: [], files: [], taskViews: [], noteViews: [] },
    }
    return orderCards(board).flatMap(card => byId.get(card.refId ?? '') ?? [])
  })
}

/** The cards that every board has without being placed, in the automatic order. */
function candidates(input: BoardInput): VeskCard[] {
  const here = ({ workspaceId }: { workspaceId: string | null }) => workspaceId === input.workspaceId
  const byAge = (a: { id: string; createdAt: string }, b: { id: string; createdAt: string }) =>
    compareCode(a.createdAt, b.createdAt) || compareCode(a.id, b.id)
  return [
    ...input.sections
      .filter(here)
      .sort((a, b) => a.sortOrder - b.sortOrder || byAge(a, b))
      .map(section => card('section', section.id, false)),
    ...input.notes
      .filter(note => here(note) && note.kind === 'note' && !note.deletedAt)
      .sort(byAge)
      .map(note => card('note', note.id, false)),
    ...input.files
      .filter(file => here(file) && imageResource(file))
      .sort((a, b) => a.sortOrder - b.sortOrder || compareCode(a.id, b.id))
      .map(file => card('file', file.id, false)),
    ...input.images
      .filter(image => here(image) && !image.deletedAt)
      .sort(byAge)
      .map(image => card('image', image.id, false)),
  ]
}

const card = (kind: VeskCardKind, refId: string | null, placed: boolean): VeskCard => ({
  key: cardKey(kind, refId),
  kind,
  refId,
  placed,
})
