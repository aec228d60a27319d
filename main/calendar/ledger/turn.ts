import { CalendarGone } from '../google/app-calendar.ts'
import { hasStatus, isOverLimit } from '../google/http.ts'

/**
 * Runs the work for one record of a sweep, or throws `SweepOver`. A sweep may last for hours after three years of
 * use, and the calendar may move to the server, or the device may sleep, between any two records.
 */
export type Turn = <Result>(work: () => Promise<Result>) => Promise<Result>

export const runAtOnce: Turn = work => work()

/** The device may not go on now. What is left waits for the next sweep. */
export class SweepOver extends Error {}

/**
 * Whether a failure concerns all records, as when Google can't be reached. One that Google refuses must not keep
 * those after it from being written.
 */
export const endsSweep = (error: unknown): boolean =>
  !(error instanceof CalendarGone) && (isOverLimit(error) || !hasStatus(error, 400, 403, 404, 409, 410, 412))
