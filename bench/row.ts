export type BenchRow = RatioRow | BytesRow

/** A measured figure beside its floor: the least that the same machine needs for the same work. */
export interface RatioRow {
  name: string
  measured: number
  floor: number
  /** Of both figures; milliseconds unless given. */
  unit?: 'MB'
  /** The most that we allow: so many times the floor, one frame of the screen, or so many milliseconds. */
  budget?: number | 'frame' | { ms: number } | undefined
}

/** What travels between the main process and the windows. It is the same on any machine, so a miss fails the run. */
export interface BytesRow {
  name: string
  bytes: number
  maxBytes: number
  /** Shown when the budget is missed. */
  byChannel: Record<string, number>
}

export const median = (times: number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1]!
