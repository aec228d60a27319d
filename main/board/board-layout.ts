import { refusal } from '#shared/language/refusal.ts'
import {
  MAX_SHADE,
  ROOM_BACKGROUNDS,
  ROOM_DETAILS,
  ROOM_TASKS,
  type RoomAppearance,
} from '#shared/records/room-appearance.ts'

/** The board as an older version laid it out; only read, to seed the order of the cards. */
export interface BoardLayout {
  sections: { id: string; title: string; cards: LayoutCard[] }[]
}

interface LayoutCard {
  id: string
  kind: (typeof CARD_KINDS)[number]
  span: (typeof SPANS)[number]
}

const CARD_KINDS = ['item', 'image', 'task-view', 'note-view'] as const
const SPANS = [1, 2, 3] as const
const MAX_SECTIONS = 50
const MAX_CARDS = 2000

export function layoutOf(value: unknown): BoardLayout {
  const { sections } = record(value, ['sections'])
  if (!Array.isArray(sections) || sections.length < 1 || sections.length > MAX_SECTIONS) {
    throw refusal('aBoardCanHaveBetween1And50Groups')
  }
  const sectionIds = new Set<string>()
  const cardKeys = new Set<string>()
  return {
    sections: sections.map(entry => {
      const { id, title, cards } = record(entry, ['id', 'title', 'cards'])
      if (sectionIds.has(identifier(id))) throw refusal('theSameGroupAppearsTwice')
      sectionIds.add(identifier(id))
      if (typeof title !== 'string' || title.length > 120)
        throw refusal('groupNamesCanContainUpTo120Characters')
      if (!Array.isArray(cards) || cards.length > MAX_CARDS) throw refusal('aBoardCanContainUpTo2000Cards')
      return { id: identifier(id), title, cards: cards.map(card => layoutCard(card, cardKeys)) }
    }),
  }
}

function layoutCard(value: unknown, taken: Set<string>): LayoutCard {
  const { id, kind, span } = record(value, ['id', 'kind', 'span'])
  const card = { id: identifier(id), kind, span } as LayoutCard
  if (!CARD_KINDS.includes(card.kind) || !SPANS.includes(card.span))
    throw refusal('theCardTypeOrWidthIsInvalid')
  const key = `${card.kind}:${card.id}`
  if (taken.has(key)) throw refusal('theSameCardAppearsTwice')
  taken.add(key)
  if (taken.size > MAX_CARDS) throw refusal('aBoardCanContainUpTo2000Cards')
  return card
}

export function appearanceOf(value: unknown): RoomAppearance {
  const { background, shade, tasks, detail } = record(value, ['background', 'shade', 'tasks', 'detail'])
  const appearance = { background, shade, tasks, detail } as RoomAppearance
  const valid =
    ROOM_BACKGROUNDS.includes(appearance.background) &&
    Number.isInteger(shade) &&
    appearance.shade >= 0 &&
    appearance.shade <= MAX_SHADE &&
    ROOM_TASKS.includes(appearance.tasks) &&
    ROOM_DETAILS.includes(appearance.detail)
  if (!valid) throw refusal('theVeskBackgroundOrViewSettingsAreInvalid')
  return appearance
}

export function identifier(value: unknown): string {
  if (typeof value !== 'string' || !/^[A-Za-z0-9_-]{1,128}$/.test(value)) {
    throw refusal('theBoardIdentifierIsInvalid')
  }
  return value
}

/** The value as an object with exactly these keys. */
function record<Key extends string>(value: unknown, keys: readonly Key[]): Record<Key, unknown> {
  const exact =
    typeof value === 'object' &&
    value !== null &&
    !Array.isArray(value) &&
    Object.keys(value).length === keys.length &&
    keys.every(key => Object.hasOwn(value, key))
  if (!exact) throw refusal('theBoardLayoutFormatIsInvalid')
  return value as Record<Key, unknown>
}
