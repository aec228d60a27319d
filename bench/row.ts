/** A measured figure beside its floor: the least that the same machine needs for the same work. */
export interface BenchRow {
  name: string
  measured: number
  floor: number
  /** Of both figures; milliseconds unless given. */
  unit?: 'MB'
  /** The most that we allow: so many times the floor, or one frame of the screen. */
  budget?: number | 'frame' | undefined
}
