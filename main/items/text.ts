import { bodyEditable, decodeBody } from '#shared/body/decode.ts'
import { bodyContent, parseDocKey } from '#shared/body/document.ts'
import { type BodyPair, encodeBody } from '#shared/body/envelope.ts'
import { safeHref } from '#shared/body/link-address.ts'
import { bodyLinks } from '#shared/body/plain-text.ts'
import { reconcileDoc } from '#shared/body/reconcile.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { Item, ItemSave, SaveResult } from '#shared/records/item.ts'
import { storableText } from '#shared/storable-text.ts'
import { holdsText, pairFields } from './creation.ts'
import type { ItemCore } from './item-core.ts'
import { removeEmptied } from './trash.ts'

/** The editor's save. If the item has changed since, the answer is the current one, for the editor to merge. */
export async function save(core: ItemCore, id: string, input: ItemSave): Promise<SaveResult> {
  const item = await core.mustGet(id)
  const { title, doc, seen } = input
  const stale =
    seen.title !== item.title ||
    (seen.body ?? null) !== item.body ||
    (seen.bodyDoc ?? null) !== (item.bodyDoc ?? null)
  if (stale) return { ok: false, current: core.view(item) }
  if (typeof doc !== 'string') throw refusal('bodyForm')
  return { ok: true, item: await writeText(core, item, title, fromDoc(item, doc)) }
}

export async function setBody(core: ItemCore, id: string, markdown: string): Promise<Item> {
  const item = await core.mustGet(id)
  const pair = fromMarkdown(item, markdown)
  if (item.kind === 'note' && !item.title && !holdsText(pair)) return removeEmptied(core, item)
  return core.write(item, fields(pair))
}

export async function setText(core: ItemCore, id: string, title: string, markdown: string): Promise<Item> {
  const item = await core.mustGet(id)
  return writeText(core, item, title, fromMarkdown(item, markdown))
}

/** The address of a link in the item's body: a window can only open addresses that the body contains. */
export async function linkTarget(core: ItemCore, id: string, href: string): Promise<string> {
  const item = await core.mustGet(id)
  const address = safeHref(href)
  if (!address || !bodyLinks(decodeBody(item).doc).includes(address)) throw refusal('linkNotInItem')
  return address
}

/** A note left without any text is deleted with it. */
async function writeText(core: ItemCore, item: Item, title: string, pair: BodyPair): Promise<Item> {
  const clean = storableText(title).trim()
  if (!clean) {
    // After edits on two devices, a task may have no title. Its text can still be changed.
    if (item.kind !== 'note' && item.title) throw refusal('enterSomeContent')
    if (item.kind === 'note' && !holdsText(pair)) return removeEmptied(core, item)
  }
  return core.write(item, { title: clean, ...fields(pair) })
}

/** An unchanged document keeps its stored pair byte for byte, so that saving it uploads nothing. */
function fromDoc(item: Item, key: string): BodyPair {
  const stored = decodeBody(item)
  if (bodyContent(key) === bodyContent(stored.key)) return pairOf(item)
  if (!bodyEditable(stored.state)) throw refusal('bodyReadOnly')
  return encodeBody(parseDocKey(key))
}

/** Merged into the stored document, so that unchanged blocks keep their formatting. */
function fromMarkdown(item: Item, markdown: string): BodyPair {
  const copy = markdown.trimEnd()
  if (copy === (item.body ?? '')) return pairOf(item)
  const stored = decodeBody(item)
  if (!bodyEditable(stored.state)) throw refusal('bodyReadOnly')
  return encodeBody(reconcileDoc(stored.doc, copy).doc)
}

const pairOf = (item: Item): BodyPair => ({ body: item.body, bodyDoc: item.bodyDoc ?? null })

/** As a patch, in which a missing `bodyDoc` would keep the old one. */
const fields = (pair: BodyPair): Partial<Item> => ({ bodyDoc: undefined, ...pairFields(pair) })
