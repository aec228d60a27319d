import { plainBody } from '#shared/body/plain-text.ts'
import { t } from '#shared/language/translate.ts'
import type { Item } from '#shared/records/item.ts'
import type { Workspace } from '#shared/records/workspace.ts'
import type { NoteViewConfig } from './note-view.ts'
import { byText } from './order.ts'
import { type ListGroup, veskGroups } from './task-groups.ts'
import { byTitle, newest } from './task-order.ts'

/** What a note is called: its title, or the first line that says something. */
export const noteLabel = (note: Item): string => note.title || bodyLines(note)[0] || t('format.emptyNote')

/** What a task is called. One device can empty a note's title while another makes a task of it. */
export const taskLabel = (task: Item): string => task.title || bodyLines(task)[0] || t('common.untitled')

/** The lines under a note's label, or null when there are none. */
export function notePreview(note: Item, count = 2): string | null {
  const lines = bodyLines(note).slice(note.title ? 0 : 1)
  return lines.slice(0, count).join('\n') || null
}

// A list draws its notes again and again, and reading a body costs more than drawing its row.
const known = new WeakMap<Item, string[]>()

function bodyLines(note: Item): string[] {
  const lines =
    known.get(note) ??
    plainBody(note)
      .split('\n')
      .flatMap(line => line.trim() || [])
  known.set(note, lines)
  return lines
}

/** The notes of a view in its order, under one heading for each vesk if it asks for them. */
export function noteGroups(
  items: readonly Item[],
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

const lastUpdated = (a: Item, b: Item) => byText(b.updatedAt, a.updatedAt) || byText(a.id, b.id)
