import { CalendarGone } from '../google/app-calendar.ts'
import { HttpError, isOverLimit } from '../google/http.ts'

/**
 * Runs the work for one record of a sweep, or throws `SweepOver`. With three years of data a sweep may take
 * hours, and between any two records the calendar may move to the server, or the device may sleep.
 */
export type Turn = <Result>(work: () => Promise<Result>) => Promise<Result>

export const runAtOnce: Turn = work => work()

/** The device may not continue now. The next sweep does the rest. */
export class SweepOver extends Error {}

/**
 * Whether a failure affects all records: no answer, a lost grant, a limit, a failing server or database. A record
 * that Google refuses must not keep the others from being written.
 */
export function endsSweep(error: unknown): boolean {
  if (error instanceof HttpError) return isOverLimit(error) || error.status === 401 || error.status >= 500
  return !(error instanceof CalendarGone)
}
