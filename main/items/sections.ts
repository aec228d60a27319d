import { randomUUID } from 'node:crypto'
import { nextOrder } from '#main/database/next-order.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { Item, ItemKind, SectionChange } from '#shared/records/item.ts'
import type { Section } from '#shared/records/section.ts'
import type { ItemCore } from './item-core.ts'

/** The live sections of live vesks, each vesk's in the order of its board. */
export async function listSections(core: ItemCore): Promise<Section[]> {
  const vesks = new Set((await core.workspaces.list()).map(vesk => vesk.id))
  const sections = (await core.items.listSections()).filter(section => vesks.has(section.workspaceId))
  return core.cards ? core.cards.orderedSections(sections) : sections
}

export async function createSection(core: ItemCore, workspaceId: string, name: string): Promise<Section> {
  const clean = sectionName(name)
  await core.mustHaveVesk(workspaceId)
  const others = (await core.items.listSections()).filter(section => section.workspaceId === workspaceId)
  const at = core.stamp()
  const section: Section = {
    id: randomUUID(),
    workspaceId,
    name: clean,
    sortOrder: nextOrder(others),
    createdAt: at,
    updatedAt: at,
  }
  // Everything already on the board gets a stored position first, so that the new card comes last.
  await core.cards?.prepare(workspaceId)
  await core.items.insertSection(section)
  await core.cards?.appendSection(section)
  return section
}

export async function renameSection(core: ItemCore, id: string, name: string, seen: Section): Promise<void> {
  const section = await seenSection(core, id, seen)
  await core.items.updateSection({ ...section, name: sectionName(name), updatedAt: core.stamp() })
}

/** The tasks of the section stay in their vesk. */
export async function removeSection(core: ItemCore, id: string, seen: Section): Promise<void> {
  const { workspaceId } = await seenSection(core, id, seen)
  for (const item of await core.items.listByWorkspace(workspaceId)) {
    if (item.sectionId === id) await core.write(item, { sectionId: null })
  }
  await core.items.deleteSection(id, core.stamp())
  await core.cards?.removeSection(workspaceId, id)
}

/** Swaps a section with the one before it (-1) or after it (1). */
export async function moveSection(
  core: ItemCore,
  id: string,
  direction: -1 | 1,
  seenOrder: string[],
): Promise<void> {
  if (direction !== -1 && direction !== 1) throw refusal('checkTheMoveDirection')
  const all = await listSections(core)
  const section = all.find(section => section.id === id)
  if (!section) throw refusal('couldNotFindTheSection')

  const order = all.filter(({ workspaceId }) => workspaceId === section.workspaceId)
  const asSeen =
    Array.isArray(seenOrder) &&
    seenOrder.length === order.length &&
    order.every(({ id }, index) => id === seenOrder[index])
  if (!asSeen) throw refusal('theSectionOrderChangedReviewItBeforeTryingAgain')

  const index = order.indexOf(section)
  const neighbour = order[index + direction]
  if (!neighbour) return
  if (core.cards) return core.cards.moveSection(section.workspaceId, id, neighbour.id)

  order[index] = neighbour
  order[index + direction] = section
  const at = core.stamp()
  for (const [sortOrder, moved] of order.entries()) {
    if (moved.sortOrder !== sortOrder) await core.items.updateSection({ ...moved, sortOrder, updatedAt: at })
  }
}

export async function setSection(core: ItemCore, id: string, change: SectionChange): Promise<Item> {
  const item = await core.mustGet(id)
  const seen = change?.seen
  if (seen?.workspaceId !== item.workspaceId || seen.sectionId !== item.sectionId) {
    throw refusal('theTaskSVeskOrSectionChangedReviewIt')
  }
  await checkSection(core, item.kind, item.workspaceId, change.sectionId)
  return core.write(item, { sectionId: change.sectionId })
}

/** Only a task can be in a section, and only in one of its own vesk. */
export async function checkSection(
  core: ItemCore,
  kind: ItemKind,
  workspaceId: string | null,
  sectionId: string | null,
): Promise<void> {
  if (sectionId === null) return
  if (typeof sectionId !== 'string' || kind !== 'task' || workspaceId === null) {
    throw refusal('assignTheTaskToAVeskBeforeChoosingA')
  }
  if (!(await hasSection(core, workspaceId, sectionId))) throw refusal('couldNotFindTheSectionInThisVesk')
}

export async function hasSection(core: ItemCore, workspaceId: string, sectionId: string): Promise<boolean> {
  const section = await core.items.getSection(sectionId)
  return section?.workspaceId === workspaceId && !!(await core.workspaces.get(workspaceId))
}

async function seenSection(core: ItemCore, id: string, seen: Section): Promise<Section> {
  const section = await core.items.getSection(id)
  if (!section || !(await core.workspaces.get(section.workspaceId))) throw refusal('theSectionWasDeleted')
  if (SEEN.some(field => seen?.[field] !== section[field])) {
    throw refusal('theSectionChangedElsewhereReviewItBeforeTryingAgain')
  }
  return section
}

const SEEN = ['id', 'workspaceId', 'name', 'sortOrder'] as const

function sectionName(value: unknown): string {
  const name = typeof value === 'string' ? value.trim() : ''
  if (!name || name.length > 120) throw refusal('useASectionNameOf1120Characters')
  return name
}
