import {
  type Block,
  type BodyDocument,
  canonicalDoc,
  isList,
  type List,
  storedDoc,
  withoutIds,
} from './document.ts'
import { fitsEnvelope } from './envelope.ts'
import { shortHash } from './hash.ts'
import { InlineReader } from './inline-reader.ts'
import { markdownToDoc } from './markdown-reader.ts'
import { blockMarkdown, looseNodes } from './markdown-writer.ts'

const LARGEST_TABLE = 4_000_000

/**
 * Merges a copy that was edited elsewhere into the stored document: blocks whose markdown is still there keep
 * their ids and all formatting, the others come from the copy. `lossy` when formatting was lost.
 */
export function reconcileDoc(old: BodyDocument, copy: string): { doc: BodyDocument; lossy: boolean } {
  const oldJson = JSON.stringify(old)
  const reader = new InlineReader({ hasEnvelope: fitsEnvelope(oldJson) })
  // Every device that merges the same two gives the new blocks the same ids.
  const read = markdownToDoc(copy, `r${shortHash(`${oldJson}\0${copy}`)}-`, reader)
  const written = ({ content }: BodyDocument) => content.map(block => blockMarkdown(block, reader))
  const pairs = matches(written(old), written(read))

  const merged: Block[] = []
  let lossy = false
  let i = 0
  let j = 0
  for (const [p, q] of [...pairs, [old.content.length, read.content.length] as const]) {
    const removed = old.content.slice(i, p)
    const added = read.content.slice(j, q)
    lossy ||= added.length > 0 && !removed.every(block => representable(block, reader))
    merged.push(...added, ...old.content.slice(p, p + 1))
    i = p + 1
    j = q + 1
  }
  return { doc: storedDoc(canonicalDoc({ type: 'doc', content: merged })), lossy }
}

/** Whether a block can be written as markdown without loss. */
export function representable(block: Block, reader = new InlineReader()): boolean {
  const { content } = markdownToDoc(blockMarkdown(block, reader), 'l', reader)
  return content.length === 1 && withoutIds(looseBlock(content[0]!)) === withoutIds(looseBlock(block))
}

/** A block without marks on its spaces, for comparing what it holds. */
export function looseBlock(block: Block): Block {
  if (isList(block)) return looseList(block)
  return block.content ? { ...block, content: looseNodes(block.content) } : block
}

const looseList = (list: List): List => ({
  ...list,
  content: list.content.map(item => ({
    ...item,
    content: item.content.map(looseBlock) as unknown as typeof item.content,
  })),
})

/** Pairs equal texts of two lists, in the order of both: a longest common subsequence. */
export function matches(a: readonly string[], b: readonly string[]): (readonly [number, number])[] {
  const shorter = Math.min(a.length, b.length)
  let head = 0
  while (head < shorter && a[head] === b[head]) head++
  let tail = 0
  while (tail < shorter - head && a.at(-1 - tail) === b.at(-1 - tail)) tail++

  const pairs: (readonly [number, number])[] = []
  for (let index = 0; index < head; index++) pairs.push([index, index])
  const middle = matchMiddles(a.slice(head, a.length - tail), b.slice(head, b.length - tail))
  for (const [i, j] of middle) pairs.push([head + i, head + j])
  for (let left = tail; left > 0; left--) pairs.push([a.length - left, b.length - left])
  return pairs
}

function matchMiddles(a: readonly string[], b: readonly string[]): (readonly [number, number])[] {
  if (!a.length || !b.length || a.length * b.length > LARGEST_TABLE) return []
  // Numbers in place of the texts make the comparisons below cheap.
  const names = new Map<string, number>()
  for (const text of [...a, ...b]) if (!names.has(text)) names.set(text, names.size)
  const x = a.map(text => names.get(text)!)
  const y = b.map(text => names.get(text)!)

  // lengths[i * width + j] is the longest common subsequence of what follows from i and from j.
  const width = b.length + 1
  const lengths = new Uint32Array((a.length + 1) * width)
  const at = (i: number, j: number) => lengths[i * width + j]!
  for (let i = a.length - 1; i >= 0; i--) {
    for (let j = b.length - 1; j >= 0; j--) {
      lengths[i * width + j] = x[i] === y[j] ? at(i + 1, j + 1) + 1 : Math.max(at(i + 1, j), at(i, j + 1))
    }
  }

  const pairs: (readonly [number, number])[] = []
  for (let i = 0, j = 0; i < a.length && j < b.length; ) {
    if (x[i] === y[j]) pairs.push([i++, j++])
    else if (at(i + 1, j) >= at(i, j + 1)) i++
    else j++
  }
  return pairs
}
