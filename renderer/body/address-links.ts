import { combineTransactionSteps, getChangedRanges, getMarkRange, type Range } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import type { MarkType, Node } from '@tiptap/pm/model'
import { Plugin, PluginKey, TextSelection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { type FoundAddress, findAddresses } from '#shared/body/find-addresses.ts'
import { mayLink } from './link-typed.ts'

/** A linked address that the user has changed. By now, its text may be no address, or continue behind it. */
interface ChangedAddress extends Range {
  /** Where its link has led, since undo brings earlier ones back. */
  hrefs: readonly string[]
}

const CHANGED = new PluginKey<ChangedAddress[]>('changedAddresses')

const RENEW = 'renewLinks'

/** Lets the links of changed addresses follow at once, before one is opened or edited. */
export const renewLinks = ({ view }: { view: EditorView }): void =>
  view.dispatch(view.state.tr.setMeta(RENEW, true))

/** After a pause this long, links follow although the user is still in the text, which may be closed without a blur. */
const PAUSE_MS = 1000

/** Lets the link of an address lead to what it says when the address is changed, or another one is pasted over it. */
export const addressLinks = (link: MarkType): Plugin =>
  new Plugin<ChangedAddress[]>({
    key: CHANGED,
    state: {
      init: () => [],
      apply(tr, changed) {
        if (!tr.docChanged) return changed
        const renewed: ChangedAddress[] | undefined = tr.getMeta(CHANGED)
        if (renewed) return renewed
        const ranges = getChangedRanges(tr)
        // A link set by hand stays, and so does a text that was changed elsewhere.
        const isSet = tr.getMeta('preventAutolink')
        const now = isSet ? [] : ranges.flatMap(range => addressesChangedBy(tr, range, link))
        const replaced: Range[] = isSet ? ranges.map(({ oldRange }) => oldRange) : now
        return [...changed.filter(old => !replaced.some(range => touch(old, range))), ...now]
          .map(old => ({ ...old, from: tr.mapping.map(old.from, -1), to: tr.mapping.map(old.to) }))
          .filter(({ from, to }) => from < to)
      },
    },
    appendTransaction(transactions, before, state) {
      const changed = CHANGED.getState(state)!
      if (!changed.length || !isSettled(transactions, before.doc)) return null
      const { tr } = state
      const renewed = changed.map(address => renewLink(address, link, tr))
      // Undo restores the text, from which the link then follows.
      return tr.docChanged ? tr.setMeta(CHANGED, renewed).setMeta('addToHistory', false) : null
    },
    view(view) {
      let timer: ReturnType<typeof setTimeout>
      const renewLater = () => {
        clearTimeout(timer)
        if (!CHANGED.getState(view.state)!.length) return
        timer = setTimeout(() => view.composing || renewLinks({ view }), PAUSE_MS)
      }
      view.dom.addEventListener('compositionend', renewLater)
      return {
        update: (_, { doc }) => void (doc === view.state.doc || renewLater()),
        destroy() {
          clearTimeout(timer)
          view.dom.removeEventListener('compositionend', renewLater)
        },
      }
    },
    props: {
      handlePaste({ state, dispatch }, _, { content }) {
        const { doc, selection, tr } = state
        const pasted = content.textBetween(0, content.size, ' ').trim()
        const address = addressOf(pasted)
        const old = address && !selection.empty && replacedAddress(doc, selection, pasted, link)
        if (!old) return false
        const end = old.from + pasted.length
        tr.insertText(pasted, old.from, old.to).setSelection(TextSelection.create(tr.doc, end))
        if (!old.isLinked && mayLink(tr.doc, old.from, end, address.href))
          tr.addMark(old.from, end, link.create({ href: address.href }))
        dispatch(tr.scrollIntoView())
        return true
      },
    },
  })

const touch = (a: Range, b: Range) => a.from <= b.to && b.from <= a.to

/** The address if the text is nothing else. */
function addressOf(text: string): FoundAddress | null {
  const [address] = findAddresses(text)
  return address?.text === text ? address : null
}

/** The links at a range whose text is the address to which they lead. */
function linkedAddresses(doc: Node, { from, to }: Range, link: MarkType): ChangedAddress[] {
  const found: ChangedAddress[] = []
  doc.nodesBetween(Math.max(0, from - 1), Math.min(doc.content.size, to + 1), (node, at) => {
    const href = link.isInSet(node.marks)?.attrs.href
    const range = href && getMarkRange(doc.resolve(at), link, { href })
    const address = range && addressOf(doc.textBetween(range.from, range.to))
    // A bold part is a node of its own.
    if (address && isSame(address.href, href) && found.at(-1)?.from !== range.from)
      found.push({ ...range, hrefs: [href] })
  })
  return found
}

/** A copied link may have a slash behind its host, and its Hangul encoded. */
const isSame = (a: string, b: string) => URL.parse(a)?.href === URL.parse(b)?.href

/** The linked addresses in which text was changed, or which it continues. Hangul behind one is probably a particle. */
function addressesChangedBy(
  tr: Transaction,
  { oldRange, newRange }: { oldRange: Range; newRange: Range },
  link: MarkType,
): ChangedAddress[] {
  const typed = tr.doc.textBetween(newRange.from, newRange.to, ' ')
  const isFormatted = typed === tr.before.textBetween(oldRange.from, oldRange.to, ' ')
  if (isFormatted && newRange.from < newRange.to) return []
  return linkedAddresses(tr.before, oldRange, link).filter(({ from, to }) => {
    if (oldRange.from === to) return /^[\w./?#&=%~-]/.test(typed)
    return oldRange.to !== from || /\w$/.test(typed)
  })
}

/**
 * Whether the links may follow. Changing one would disturb a composition, which goes on between two syllables until the
 * user types something else or leaves the text. What is left of a deleted name may be the address of another site.
 */
function isSettled(transactions: readonly Transaction[], before: Node): boolean {
  if (transactions.some(tr => tr.getMeta('preventAutolink'))) return false
  if (transactions.some(tr => (tr.getMeta('appendedTransaction') ?? tr).getMeta('composition'))) return false
  if (transactions.some(tr => tr.getMeta('blur') || tr.getMeta(RENEW) || isHistoryTransaction(tr)))
    return true
  const ranges = getChangedRanges(combineTransactionSteps(before, [...transactions]))
  return ranges.some(({ newRange }) => newRange.from < newRange.to)
}

function renewLink(changed: ChangedAddress, link: MarkType, tr: Transaction): ChangedAddress {
  const { from, to, hrefs } = changed
  // A line break may have split it.
  const [address] = findAddresses(tr.doc.textBetween(from, Math.min(to, tr.doc.resolve(from).end())))
  if (!address) return changed
  const { href } = address
  const start = from + address.start
  const end = start + address.text.length
  const shown = getMarkRange(tr.doc.resolve(start), link, { href })
  if (shown?.from === start && shown.to === end) return changed
  for (const href of hrefs) tr.removeMark(from, to, link.create({ href }))
  if (mayLink(tr.doc, start, end, href)) tr.addMark(start, end, link.create({ href }))
  return { from, to, hrefs: [...new Set([...hrefs, href])] }
}

/** The address to replace: the selected one, even if more than that was selected by mistake, or the one around it. */
function replacedAddress(
  doc: Node,
  { from, to }: Range,
  pasted: string,
  link: MarkType,
): (Range & { isLinked: boolean }) | null {
  const around = linkedAddresses(doc, { from, to }, link).find(old => old.from <= from && to <= old.to)
  if (around) {
    const [before, after] = [doc.textBetween(around.from, from), doc.textBetween(to, around.to)]
    return { ...(addressOf(before + pasted + after) ? { from, to } : around), isLinked: true }
  }
  if (/\s/.test(doc.textBetween(from, to, ' ').trim())) return null
  const addresses: Range[] = []
  doc.nodesBetween(from, to, (node, at) => {
    if (!node.isTextblock) return
    const start = Math.max(from, at + 1)
    const selected = doc.textBetween(start, Math.min(to, at + 1 + node.content.size))
    for (const address of findAddresses(selected)) {
      addresses.push({ from: start + address.start, to: start + address.start + address.text.length })
    }
  })
  const [address] = addresses
  return address ? { ...address, isLinked: false } : null
}
