// What an editor keeps beside the words themselves: the last seen values and the names of records.
const notWords = new Set(['seen', 'theirs', 'doc', 'id', 'requestId', 'etag', 'dirty'])

/** The words of a draft's content, for someone who looks for a lost sentence. */
export function contentText(value: unknown): string {
  if (typeof value === 'string' || typeof value === 'number') return String(value)
  if (typeof value !== 'object' || value === null) return ''
  const members = Array.isArray(value)
    ? value
    : Object.entries(value).flatMap(([key, member]) =>
        notWords.has(key) || /(?:Id|At)$/.test(key) ? [] : [member],
      )
  return members.map(contentText).filter(Boolean).join('\n\n')
}
