import { decodeBody } from '#shared/body/decode.ts'
import {
  bodyContent,
  canonicalDoc,
  docKey,
  parseDocKey,
  storedDoc,
  withoutIds,
} from '#shared/body/document.ts'
import type { Item } from '#shared/records/item.ts'
import { storableText } from '#shared/storable-text.ts'

/** The two texts of an item, the body as a doc key. */
export interface ItemText {
  readonly title: string
  readonly body: string
}

export type Field = keyof ItemText
export const FIELDS = ['title', 'body'] as const satisfies readonly Field[]

export const itemText = (item: Item): ItemText => ({ title: item.title, body: decodeBody(item).key })

/** The form in which a text is stored, for comparing two texts. */
export const asStored = (field: Field, value: string): string =>
  field === 'title' ? storableText(value).trim() : savedBody(value)

/** Whether a body would be stored as empty. Runs at each key press, so a long body isn't parsed. */
export const isEmptyBody = (key: string): boolean => key.length < 4000 && savedBody(key) === ''

export const sameText = (a: ItemText, b: ItemText): boolean =>
  FIELDS.every(field => a[field] === b[field] || asStored(field, a[field]) === asStored(field, b[field]))

/**
 * Merges a change from elsewhere into the draft. A field that the user hasn't edited since `base` takes the new text. If
 * both sides changed it, the new text is held until the user chooses. `sending` is the text of a save in progress, in
 * its stored form: reading it back is no change from elsewhere.
 */
export function mergeText(
  { base, outside }: { base: ItemText; outside: ItemText },
  draft: ItemText,
  held: Partial<ItemText>,
  sending: ItemText | null,
): { draft: ItemText; held: Partial<ItemText> } {
  const merged = { draft, held }
  for (const field of FIELDS) {
    const was = asStored(field, base[field])
    const theirs = asStored(field, outside[field])
    const mine = asStored(field, draft[field])
    if (theirs === was || theirs === sending?.[field]) continue
    if (mine === was)
      merged.draft = { ...merged.draft, [field]: withNewEnd(field, outside[field], draft[field]) }
    else if (theirs !== mine) merged.held = { ...merged.held, [field]: outside[field] }
  }
  return merged
}

/** Keeps an unstored empty line or space at the end of `mine`. Otherwise, typing would continue before it. */
function withNewEnd(field: Field, outside: string, mine: string): string {
  if (field === 'title') return outside.trimEnd() + mine.slice(mine.trimEnd().length)
  const written = parseDocKey(mine)
  const kept = storedDoc(written)
  if (docKey(kept) === docKey(written)) return outside
  const { content } = storedDoc(parseDocKey(outside))
  const [end, ownEnd] = [content.at(-1), kept.content.at(-1)]
  const sameEnd = end && ownEnd && withoutIds(end) === withoutIds(ownEnd)
  return docKey(
    canonicalDoc({
      type: 'doc',
      content: sameEnd
        ? [...content.slice(0, -1), ...written.content.slice(kept.content.length - 1)]
        : [...content, ...written.content.slice(kept.content.length)],
    }),
  )
}

const contents = new Map<string, string>()

/** Cached, since a long body is slow to parse and is compared often. */
function savedBody(key: string): string {
  let content = contents.get(key)
  if (content === undefined) {
    try {
      content = bodyContent(key)
    } catch {
      content = key
    }
    contents.set(key, content)
    if (contents.size > 8) contents.delete(contents.keys().next().value!)
  }
  return content
}
