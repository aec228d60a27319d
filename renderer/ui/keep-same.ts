/**
 * The records just read, with those kept that haven't changed since the last time: what is drawn from them needn't
 * be drawn again. The last list itself when nothing has changed.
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
