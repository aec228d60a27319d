import { createHash } from 'node:crypto'
import { invalid } from './errors.ts'

/** Unusual but allowed paging, which tests can turn on. */
export interface Paging {
  /** The maximum size of a page, whatever was requested. */
  size?: number
  /** Every list begins with an empty page that has only the token of the next one. */
  emptyFirst?: boolean
}

/** One request for a page. Items are sorted by a key, and a page token contains the key of the last item sent. */
export class PageRequest {
  readonly size: number
  readonly after: string
  readonly #isEmpty: boolean
  readonly #list: string

  constructor(query: URLSearchParams, paging: Paging, sizes: { usual: number; most: number }) {
    const asked = Number(query.get('maxResults') ?? sizes.usual)
    if (!Number.isInteger(asked) || asked < 1) throw invalid('Invalid value for: maxResults')
    this.size = Math.min(asked, sizes.most, paging.size ?? asked)

    const filters = [...query].filter(([name]) => name !== 'pageToken' && name !== 'maxResults')
    this.#list = arbitraryKey(JSON.stringify(filters.sort()))
    const token = query.get('pageToken')
    const text = token === null ? this.#list : Buffer.from(token, 'base64url').toString()
    // A token is valid only for the query that it came from.
    if (!text.startsWith(this.#list)) throw invalid('Invalid page token value.')
    this.after = text.slice(this.#list.length)
    this.#isEmpty = token === null && Boolean(paging.emptyFirst)
  }

  answer<Item>(all: Item[], keyOf: (item: Item) => string): { items: Item[]; nextPageToken?: string } {
    if (this.#isEmpty) return { items: [], nextPageToken: this.#token('') }
    const rest = all
      .map(item => ({ item, key: keyOf(item) }))
      .filter(({ key }) => key > this.after)
      .sort((a, b) => (a.key < b.key ? -1 : 1))
    const page = rest.slice(0, this.size)
    return {
      items: page.map(({ item }) => item),
      ...(rest.length > page.length && { nextPageToken: this.#token(page.at(-1)!.key) }),
    }
  }

  #token(after: string): string {
    return Buffer.from(this.#list + after).toString('base64url')
  }
}

/** A sort key for a stable but arbitrary order. */
export const arbitraryKey = (id: string) => createHash('sha256').update(id).digest('hex').slice(0, 16)
