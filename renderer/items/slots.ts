import { parseQuickAdd } from '#shared/dates/quick-add.ts'
import { t } from '#shared/language/translate.ts'
import type { ItemInput, ItemKind } from '#shared/records/item.ts'
import type { Section } from '#shared/records/section.ts'
import type { TaskState } from '#shared/records/task-state.ts'
import type { Workspace } from '#shared/records/workspace.ts'
import { type ColumnId, columnDefaults, rangeDefaults } from '../view/date-board.ts'
import { statesOf } from '../view/kanban.ts'
import type { NoteViewConfig } from '../view/note-view.ts'
import { type HintPart, quickHintParts } from '../view/schedule.ts'
import { inRange } from '../view/shown.ts'
import type { TaskViewConfig } from '../view/task-view.ts'

/** The page state that decides a new item's defaults. */
export interface SlotPage {
  kind: ItemKind
  view: TaskViewConfig
  noteView: Pick<NoteViewConfig, 'tag'>
  where: string
  workspaces: readonly Pick<Workspace, 'id'>[]
  sections: readonly Section[]
  now: Date
}

export type SlotDefaults = Omit<ItemInput, 'title' | 'kind' | 'body' | 'noteCategory'>

/**
 * The default values of an item added in a slot. A slot is the id of a group or column, such as "board:today",
 * "section:…" or "vesk:none"; "head" is the add field in the page's head.
 */
export function slotDefaults(slot: string, page: SlotPage): SlotDefaults {
  const { kind, view, where, workspaces, sections, now } = page
  const known = (id: string | null) => workspaces.some(vesk => vesk.id === id)
  const ownVesk = where === 'all' || where === 'none' ? null : where
  const colon = slot.indexOf(':')
  const place = colon < 0 ? slot : slot.slice(0, colon)
  const id = slot.slice(colon + 1)

  if (kind === 'note') {
    const workspaceId = place === 'vesk' ? (id === 'none' ? null : id) : ownVesk
    if (workspaceId && !known(workspaceId)) {
      throw new Error(t('itemsView.thisVeskWasDeletedYourDraftHasBeenKept'))
    }
    return { workspaceId }
  }

  const dated = view.range === 'all' ? {} : rangeDefaults(view.range, now)
  switch (place) {
    case 'section': {
      const section = sections.find(section => section.id === id)
      if (!section) throw new Error(t('itemsView.thisSectionWasDeletedYourDraftHasBeenKept'))
      return { ...dated, workspaceId: section.workspaceId, sectionId: id }
    }
    case 'section-none':
      return { ...dated, workspaceId: id === 'none' ? null : id, sectionId: null }
    case 'kanban':
      if (id === 'in_progress') throw new Error(t('states.chooseVesk'))
      return {
        ...dated,
        workspaceId: ownVesk,
        stateId: id.startsWith('state:') ? id.slice('state:'.length) : null,
      }
    case 'board':
    case 'period':
      return { ...columnDefaults(id as ColumnId, now), workspaceId: ownVesk }
    case 'vesk':
      return { ...dated, workspaceId: known(id) ? id : null }
    case 'head':
      return { ...(view.layout === 'board' ? {} : dated), workspaceId: ownVesk }
    default:
      return { ...dated, workspaceId: ownVesk }
  }
}

/** The slot's defaults, with the values that the view filters by, so that the new item is shown. */
export function newItemDefaults(slot: string, page: SlotPage, states: readonly TaskState[]): SlotDefaults {
  const { kind, view } = page
  const { priority, status } = view
  if (kind === 'note') return slotDefaults(slot, page)
  const defaults = {
    ...(priority && priority !== 'none' && { priority }),
    ...slotDefaults(slot, page),
  }
  if (status !== 'in_progress' || defaults.stateId) return defaults
  if (!defaults.workspaceId) throw new Error(t('states.chooseVesk'))
  const [first] = statesOf(defaults.workspaceId, states)
  if (!first) throw new Error(t('states.noIntermediate'))
  return { ...defaults, stateId: first.id }
}

/** The fields recognised in the typed text. `outside` means that the view's filters will hide the item. */
export interface LineHint {
  text: string
  parts: HintPart[]
  outside: boolean
}

/** The hint for a typed text, or null if there is none. */
export function lineHint(slot: string, text: string, page: SlotPage): LineHint | null {
  const { kind, view, noteView, now } = page
  if (!text.trim()) return null
  if (kind === 'note') return noteView.tag ? { text: outsideFilter(), parts: [], outside: true } : null
  const parts = quickHintParts(text, now)
  const reading = parts.length > 0 ? `→ ${parts.map(({ label }) => label).join(' ')}` : null
  const outside = t('itemsView.outsideTheCurrentFilter')
  if (view.layout === 'board' || view.range === 'all' || isShown(scheduleOf(slot, text, page), page)) {
    if (view.tag) return { text: reading ? reading + outside : outsideFilter(), parts, outside: true }
    return reading === null ? null : { text: reading, parts, outside: false }
  }
  return { text: (reading ?? t('itemsView.noSchedule')) + outside, parts, outside: true }
}

/** "Outside the current filter", without the separator. A new item has no tags, so a tag filter hides it. */
export const outsideFilter = (): string => t('itemsView.outsideTheCurrentFilter').replace(' · ', '')

/** The new task's schedule: the typed one, or else the slot's default. */
function scheduleOf(slot: string, text: string, page: SlotPage) {
  const typed = parseQuickAdd(text.trim(), page.now)
  const given = defaultsIfAny(slot, page)
  const dueDate = typed.dueDate ?? (typed.horizon ? null : (given.dueDate ?? null))
  return { dueDate, horizon: dueDate ? null : (typed.horizon ?? given.horizon ?? null) }
}

const isShown = (schedule: Pick<SlotDefaults, 'dueDate' | 'horizon'>, { view, now }: SlotPage) =>
  inRange({ ...schedule, done: false, completedAt: null } as Parameters<typeof inRange>[0], view.range, now)

/** Saving is refused in a deleted vesk or section, but the hint just does without its defaults. */
function defaultsIfAny(slot: string, page: SlotPage): SlotDefaults {
  try {
    return slotDefaults(slot, page)
  } catch {
    return {}
  }
}
