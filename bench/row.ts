export type BenchRow = RatioRow | BytesRow | CountRow

/** A measured value and its floor: the least that the same machine needs for the same work. */
export interface RatioRow {
  name: string
  measured: number
  floor: number
  /** The unit of both values; milliseconds by default. */
  unit?: 'MB' | 's'
  /** The allowed maximum: a multiple of the floor, one frame of the screen, or milliseconds. */
  budget?: number | 'frame' | { ms: number } | undefined
}

/**
 * The data sent between the main process and the windows. It is the same on any machine, so exceeding the
 * budget fails the run.
 */
export interface BytesRow {
  name: string
  bytes: number
  maxBytes: number
  /** Shown when the budget is exceeded. */
  byChannel: Record<string, number>
}

/** A number of requests. Like bytes, it is the same on any machine. */
export interface CountRow {
  name: string
  count: number
  maxCount: number
}

export const median = (times: number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1]!
