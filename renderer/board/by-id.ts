const indexes = new WeakMap<object, Map<string, unknown>>()

/** The row with an id. Each of hundreds of cards asks at every change, so a list is gone through only once. */
export function byId<Row extends { id: string }>(rows: readonly Row[], id: string | null): Row | undefined {
  if (id === null) return undefined
  let index = indexes.get(rows)
  if (!index) {
    index = new Map(rows.map(row => [row.id, row]))
    indexes.set(rows, index)
  }
  return index.get(id) as Row | undefined
}
