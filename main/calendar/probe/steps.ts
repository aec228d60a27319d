import { isDeepStrictEqual } from 'node:util'
import { errorMessage } from '#shared/error-message.ts'
import type { ProbeStep } from '../connection.ts'

/** Runs one step and records its outcome; a text that it answers is its note. A failure ends the step's group. */
export type RunStep = <Answer>(step: string, work: () => Promise<Answer>) => Promise<Answer>

export const stepRunner =
  (steps: ProbeStep[]): RunStep =>
  async (step, work) => {
    try {
      const answer = await work()
      steps.push({ step, ok: true, ...(typeof answer === 'string' && { detail: answer }) })
      return answer
    } catch (error) {
      steps.push({ step, ok: false, detail: errorMessage(error) })
      throw error
    }
  }

/** A handler for failures that the runner has already recorded. */
export const recorded = (): void => {}

export function check(condition: unknown, message: string): asserts condition {
  if (!condition) throw new Error(message)
}

export function checkEqual(actual: unknown, expected: unknown): void {
  check(isDeepStrictEqual(actual, expected), `기대 ${expected}, 결과 ${actual ?? '없음'}`)
}

export const secondsAfter = (instant: Date, seconds: number): string =>
  new Date(instant.getTime() + seconds * 1000).toISOString()
