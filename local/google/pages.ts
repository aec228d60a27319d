import { createHash } from 'node:crypto'
import { invalid } from './errors.ts'

/** How awkward the pages of every list are. */
export interface Paging {
  /** No page holds more than this, whatever was asked for. */
  size?: number
  /** Every list begins with a page that holds nothing but the token of the next. */
  emptyFirst?: boolean
}

/** One request for a page. Items are ordered by a key, and a token holds the key of the last item given out. */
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
    // A token is good only for the query that it came from.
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

/** An order that is stable and means nothing. */
export const arbitraryKey = (id: string) => createHash('sha256').update(id).digest('hex').slice(0, 16)
