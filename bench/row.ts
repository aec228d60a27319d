/** A measured figure beside its floor: the least that the same machine needs for the same work. */
export interface BenchRow {
  name: string
  milliseconds: number
  floor: number
}
