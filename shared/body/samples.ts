// Random bodies for tests; the same seed gives the same ones.
import { type BodyDocument, canonicalDoc, HIGHLIGHT_COLORS, type HighlightColor } from './document.ts'

interface SampleKind {
  words?: readonly string[]
  colors?: readonly HighlightColor[]
  links?: readonly string[]
}

export class BodySamples {
  #state: number
  #kind: Required<SampleKind>

  constructor(seed: number, kind: SampleKind = {}) {
    this.#state = seed
    this.#kind = { words: ODD_WORDS, colors: HIGHLIGHT_COLORS, links: LINKS, ...kind }
  }

  doc(): BodyDocument {
    return canonicalDoc({ type: 'doc', content: this.many(5, () => this.#block()) })
  }

  many<T>(most: number, make: () => T): T[] {
    return Array.from({ length: this.below(most + 1) }, make)
  }

  pick<T>(choices: readonly T[]): T {
    return choices[this.below(choices.length)]!
  }

  below(limit: number): number {
    this.#state = (Math.imul(this.#state, 1103515245) + 12345) & 0x7fffffff
    return (this.#state >> 8) % limit
  }

  #block() {
    const kind = this.below(10)
    if (kind < 3) return this.#list(1)
    return kind < 8
      ? { type: 'paragraph', content: this.#texts() }
      : { type: 'heading', attrs: { level: 1 + this.below(3) }, content: this.#texts() }
  }

  #list(depth: number): unknown {
    return {
      type: this.pick(['bulletList', 'orderedList']),
      attrs: { start: this.pick([0, 1, 9, 99]) },
      content: [0, ...this.many(2, () => 0)].map(() => ({
        type: 'listItem',
        content: [
          { type: 'paragraph', content: this.#texts() },
          ...(depth < 8 && this.below(3) === 0 ? [this.#list(depth + 1)] : []),
        ],
      })),
    }
  }

  #texts() {
    return this.many(4, () => ({
      type: 'text',
      text: this.pick(this.#kind.words) + this.pick(this.#kind.words),
      marks: [
        ...this.many(1, () => ({ type: 'bold' })),
        ...this.many(1, () => ({ type: 'italic' })),
        ...this.many(1, () => ({ type: 'highlight', attrs: { color: this.pick(this.#kind.colors) } })),
        ...(this.below(5) ? [] : [{ type: 'code' }]),
        ...this.#links(),
      ],
    }))
  }

  #links() {
    const { links } = this.#kind
    return this.below(5) || !links.length ? [] : [{ type: 'link', attrs: { href: this.pick(links) } }]
  }
}

const LINKS = [
  'https://a.com',
  'http://www.b.com',
  'mailto:me@b.com',
  'https://a.com/x y',
  'https://a.com/(x)',
]

export const ODD_WORDS: readonly string[] = [
  ...['봄', '호 편집', 'a', 'word ', ' ', '😀', '\u00a0', '\u2028', '\t', '.', ',', '(', '“', '”'],
  ...['*', '**', '_', '`', '``', '==', '=', '\\', '[', '](', ')', '<', '>', '!', '#', '- ', '1. ', '&amp;'],
  ...['https://a.com', 'www.b.com', 'me@b.com'],
]
