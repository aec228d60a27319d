/** The words of a search, in lower case. */
export const searchWords = (query: string): string[] => query.toLocaleLowerCase().split(/\s+/).filter(Boolean)

export function holdsWords(text: string, words: string[]): boolean {
  const lower = text.toLocaleLowerCase()
  return words.every(word => lower.includes(word))
}
