/**
 * Returns `now`, but with the old objects for unchanged records, so that memoised components don't render again. If
 * nothing has changed, returns `before` itself.
 */
export function keepSame<Row extends { id: string }>(before: Row[], now: Row[]): Row[] {
  const known = new Map(before.map(row => [row.id, row]))
  const kept = now.map(row => {
    const old = known.get(row.id)
    return old && (old === row || same(old, row)) ? old : row
  })
  return kept.length === before.length && kept.every((row, at) => row === before[at]) ? before : kept
}

function same(a: object, b: object): boolean {
  const fields = Object.entries(a)
  return (
    fields.length === Object.keys(b).length &&
    fields.every(([name, value]) => {
      const other = (b as Record<string, unknown>)[name]
      if (value === other) return true
      const nested = typeof value === 'object' && typeof other === 'object' && value !== null
      return nested && JSON.stringify(value) === JSON.stringify(other)
    })
  )
}
