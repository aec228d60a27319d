import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'

/**
 * Turns one document into another by steps that replace only the difference. This keeps the caret, and the undo steps
 * of everything else stay valid.
 */
export function replaceChanged(tr: Transaction, next: Node): void {
  replaceChildren(tr, 0, tr.doc, next)
}

/** Works from the end to the start, so that earlier positions stay valid. */
function replaceChildren(tr: Transaction, start: number, before: Node, after: Node): void {
  const positions = [start]
  for (const child of before.children) positions.push(positions.at(-1)! + child.nodeSize)

  let [i, j] = [before.childCount, after.childCount]
  for (const [a, b] of [[-1, -1] as const, ...partners(before.children, after.children)].reverse()) {
    if (a + 1 < i || b + 1 < j) {
      tr.replaceWith(positions[a + 1]!, positions[i]!, after.children.slice(b + 1, j))
    }
    if (a >= 0) replaceNode(tr, positions[a]!, before.child(a), after.child(b))
    ;[i, j] = [a, b]
  }
}

function replaceNode(tr: Transaction, position: number, before: Node, after: Node): void {
  if (before.eq(after)) return
  for (const [name, value] of Object.entries(after.attrs)) {
    if (before.attrs[name] !== value) tr.setNodeAttribute(position, name, value)
  }
  const start = position + 1
  if (!before.isTextblock) {
    replaceChildren(tr, start, before, after)
    return
  }

  const from = before.content.findDiffStart(after.content)
  const to = before.content.findDiffEnd(after.content)
  if (from === null || !to) return
  // If the text repeats, the equal start and the equal end overlap.
  const overlap = Math.max(from - Math.min(to.a, to.b), 0)
  tr.replace(start + from, start + to.a + overlap, after.slice(from, to.b + overlap))
}

/** Pairs of blocks that correspond, in order: by text, by id, or else by position. */
function partners(before: readonly Node[], after: readonly Node[]): [number, number][] {
  const same = (a: number, b: number) =>
    before[a]!.type === after[b]!.type && before[a]!.textContent === after[b]!.textContent
  const shorter = Math.min(before.length, after.length)
  let head = 0
  while (head < shorter && same(head, head)) head += 1
  let tail = 0
  while (tail < shorter - head && same(before.length - 1 - tail, after.length - 1 - tail)) tail += 1

  const pairs = Array.from({ length: head }, (_, n): [number, number] => [n, n])
  const places = new Map(before.map(({ attrs }, place) => [attrs.id, place]))
  let last = head - 1
  const inPlace = before.length === after.length
  for (let b = head; b < after.length - tail; b++) {
    const a = places.get(after[b]!.attrs.id) ?? (inPlace ? b : -1)
    if (a <= last || a >= before.length - tail || before[a]!.type !== after[b]!.type) continue
    pairs.push([a, b])
    last = a
  }
  for (let n = tail; n > 0; n--) pairs.push([before.length - n, after.length - n])
  return pairs
}
