import { decodeBody } from '#shared/body/decode.ts'
import { plainLines } from '#shared/body/plain-text.ts'
import { t } from '#shared/language/translate.ts'
import type { Item } from '#shared/records/item.ts'
import type { BodyOrLines, ItemSummary } from '#shared/records/item-list.ts'
import type { Workspace } from '#shared/records/workspace.ts'
import type { NoteViewConfig } from './note-view.ts'
import { byText } from './order.ts'
import { type ListGroup, veskGroups } from './task-groups.ts'
import { byTitle, newest } from './task-order.ts'

type Titled = Pick<Item, 'title'> & BodyOrLines

/** A note's title, or else its first line with text. */
export const noteLabel = (note: Titled): string => note.title || bodyLines(note)[0] || t('format.emptyNote')

/** The same for a task: one device can clear a note's title while another converts the note to a task. */
export const taskLabel = (task: Titled): string => task.title || bodyLines(task)[0] || t('common.untitled')

/** The lines under a note's label, or null when there are none. */
export function notePreview(note: Titled, count = 2): string | null {
  const lines = bodyLines(note).slice(note.title ? 0 : 1)
  return lines.slice(0, count).join('\n') || null
}

// Cached for lists, which render often: parsing a body takes longer than rendering its row.
const known = new WeakMap<Titled, string[]>()

function bodyLines(note: Titled): string[] {
  if ('firstLines' in note) return note.firstLines
  const lines = known.get(note) ?? plainLines(decodeBody(note).doc)
  known.set(note, lines)
  return lines
}

/** A view's notes, sorted and grouped as it says. */
export function noteGroups(
  items: readonly ItemSummary[],
  view: NoteViewConfig,
  workspaces: readonly Workspace[],
  where = view.where,
): ListGroup[] {
  const ordered = [...items].sort(
    { title: byTitle(noteLabel), updated: lastUpdated, created: newest }[view.sort],
  )
  if (view.group !== 'vesk') return [{ id: 'note', label: null, items: ordered }]
  return veskGroups(ordered, workspaces).filter(
    group => group.items.length > 0 || group.id === `vesk:${where}`,
  )
}

const lastUpdated = (a: ItemSummary, b: ItemSummary) => byText(b.updatedAt, a.updatedAt) || byText(a.id, b.id)
