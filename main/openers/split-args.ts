/**
 * The arguments of a command line: split at white space, with quoted stretches kept whole. There are no escapes.
 * After a letter or digit, a single quote is an apostrophe, as in `Mina's`.
 */
export function splitArgs(text = ''): string[] {
  const args: string[] = []
  let current: string | null = null
  let quote: string | null = null
  let before = ''
  for (const char of text) {
    if (quote) {
      if (char === quote) quote = null
      else current += char
    } else if (char === '"' || (char === "'" && !/[\p{L}\p{N}]/u.test(before))) {
      quote = char
      current ??= ''
    } else if (/\s/.test(char)) {
      if (current !== null) args.push(current)
      current = null
    } else {
      current = (current ?? '') + char
    }
    before = char
  }
  if (current !== null) args.push(current)
  return args
}
