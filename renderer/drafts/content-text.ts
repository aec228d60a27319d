// Keys that hold bookkeeping and not the user's text: the edited record as it is stored, its id, and where an item was
// to be added.
const notWords = new Set([
  ...['seen', 'theirs', 'doc', 'entry', 'item', 'series', 'section'],
  ...['id', 'etag', 'dirty', 'kind', 'where', 'at', 'view', 'scope', 'timeZone', 'reason', 'source'],
])

/** The readable text of a draft's content. */
export function contentText(value: unknown): string {
  if (typeof value === 'string' || typeof value === 'number') {
    return String(value).replace(/^(\d{4}-\d\d-\d\d)T(\d\d:\d\d)$/, '$1 $2')
  }
  if (typeof value !== 'object' || value === null) return ''
  const members = Array.isArray(value)
    ? value
    : Object.entries(value).flatMap(([key, member]) =>
        notWords.has(key) || /(?:Id|At)$/.test(key) ? [] : [member],
      )
  return members.map(contentText).filter(Boolean).join('\n\n')
}
