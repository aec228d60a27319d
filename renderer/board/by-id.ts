const indexes = new WeakMap<object, Map<string, unknown>>()

/** The row with an id. Each list is indexed once, since hundreds of cards call this at every change. */
export function byId<Row extends { id: string }>(rows: readonly Row[], id: string | null): Row | undefined {
  if (id === null) return undefined
  let index = indexes.get(rows)
  if (!index) {
    index = new Map(rows.map(row => [row.id, row]))
    indexes.set(rows, index)
  }
  return index.get(id) as Row | undefined
}
