/**
 * Splits a script into its statements, without their semicolons and comments. It doesn't split at the
 * semicolons inside a trigger's BEGIN … END and a CASE … END.
 */
export function splitStatements(sql: string): string[] {
  const statements: string[] = []
  let statement = ''
  let depth = 0

  const finish = () => {
    const text = statement.trim()
    if (text) statements.push(text)
    statement = ''
  }

  for (let at = 0; at < sql.length; ) {
    const [piece = ''] = matchAt(PIECE, sql, at) ?? []
    at += piece.length
    if (piece.startsWith('--')) continue
    if (piece === ';' && depth === 0) {
      finish()
      continue
    }
    const word = piece.toUpperCase()
    if (word === 'BEGIN' || word === 'CASE') depth++
    else if (word === 'END') depth = Math.max(0, depth - 1)
    statement += piece
  }
  finish()
  return statements
}

/** A comment, a quoted run (with doubled quotes, perhaps unclosed), a whole word, or one character. */
const PIECE = /--[^\n]*|'(?:[^']|'')*'?|"(?:[^"]|"")*"?|`(?:[^`]|``)*`?|[\p{L}\p{N}_$]+|[\s\S]/uy

function matchAt(pattern: RegExp, text: string, index: number) {
  pattern.lastIndex = index
  return pattern.exec(text)
}
