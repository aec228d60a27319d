import { setTimeout as sleep } from 'node:timers/promises'
import type { Answer, Call } from './http.ts'

/** Which call is meant: a path, "METHOD path", a pattern for "METHOD path", or a test of the call. */
export type Target = string | RegExp | ((call: Call) => boolean)

interface Fault {
  target: Target
  answer?: Answer
  /** Awaited before the call is handled. */
  before?(): Promise<void>
  drop?: boolean
  done?(): void
}

/** Faults for tests: each affects the next call that matches its target, in the order in which they were added. */
export class Faults {
  /** While this is set, every connection is closed before its call is handled. */
  offline = false
  /** While this is set, calls are received but never answered. */
  silent = false
  #waiting: Fault[] = []

  /** Answers the next call with this status and body, without handling it. Resolves once that has happened. */
  refuse(target: Target, status: number, body: unknown = {}): Promise<void> {
    return this.#add({ target, answer: { status, body } })
  }

  /** Delays the next call before it is handled. Resolves once it has been answered. */
  delay(target: Target, ms: number): Promise<void> {
    return this.#add({ target, before: () => sleep(ms) })
  }

  /**
   * Holds the next call before it is handled. Resolves once it has arrived, with a function that lets it continue, or
   * gives it this answer.
   */
  hold(target: Target): Promise<(answer?: Answer) => void> {
    return new Promise(arrived => {
      const fault: Fault = { target }
      fault.before = async () => {
        const answer = await new Promise<Answer | undefined>(goOn => arrived(goOn))
        if (answer) fault.answer = answer
      }
      this.#waiting.push(fault)
    })
  }

  /** Handles the next call, but closes the connection before the answer. Resolves once that has happened. */
  dropAnswer(target: Target): Promise<void> {
    return this.#add({ target, drop: true })
  }

  /** Removes the faults that haven't affected a call yet. */
  clear() {
    this.#waiting = []
  }

  take(call: Call): Fault | undefined {
    const index = this.#waiting.findIndex(fault => meets(call, fault.target))
    return index < 0 ? undefined : this.#waiting.splice(index, 1)[0]
  }

  #add(fault: Fault): Promise<void> {
    return new Promise(done => this.#waiting.push({ ...fault, done }))
  }
}

function meets(call: Call, target: Target): boolean {
  if (typeof target === 'function') return target(call)
  const line = `${call.method} ${call.path}`
  return typeof target === 'string' ? target === line || target === call.path : target.test(line)
}
