import { CalendarGone } from '../google/app-calendar.ts'
import { hasStatus, isOverLimit } from '../google/http.ts'

/**
 * Runs the work for one record of a sweep, or throws `SweepOver`. A sweep may last for hours after three years of
 * use, and the calendar may move to the server, or the device may sleep, between any two records.
 */
export type Turn = <Result>(work: () => Promise<Result>) => Promise<Result>

export const runAtOnce: Turn = work => work()

/** The device may not continue now. The next sweep does the rest. */
export class SweepOver extends Error {}

/**
 * Whether a failure affects all records, as when Google can't be reached. A record that Google refuses must
 * not keep the others from being written.
 */
export const endsSweep = (error: unknown): boolean =>
  !(error instanceof CalendarGone) && (isOverLimit(error) || !hasStatus(error, 400, 403, 404, 409, 410, 412))
