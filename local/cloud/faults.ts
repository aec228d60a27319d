import { setTimeout as sleep } from 'node:timers/promises'
import type { Answer, Call } from './http.ts'

/** Which call is meant: a path, "METHOD path", a pattern for "METHOD path", or a test of the call. */
export type Target = string | RegExp | ((call: Call) => boolean)

interface Fault {
  target: Target
  answer?: Answer
  /** What the call has to wait for. */
  before?(): Promise<void>
  drop?: boolean
  done?(): void
}

/** What goes wrong on request: each fault meets the next call of its target, in the order they were asked for. */
export class Faults {
  /** While this is set, every connection is cut before its call is looked at. */
  offline = false
  /** While this is set, every call is taken and none is answered. */
  silent = false
  #waiting: Fault[] = []

  /** The call is answered with this and nothing is done. Settles once that has happened. */
  refuse(target: Target, status: number, body: unknown = {}): Promise<void> {
    return this.#add({ target, answer: { status, body } })
  }

  /** The call waits this long before it is looked at. Settles once it has been answered. */
  delay(target: Target, ms: number): Promise<void> {
    return this.#add({ target, before: () => sleep(ms) })
  }

  /** The call waits for the test. Settles once it has arrived, with what lets it go on. */
  hold(target: Target): Promise<() => void> {
    return new Promise(arrived => {
      this.#waiting.push({ target, before: () => new Promise(goOn => arrived(goOn)) })
    })
  }

  /** The call's work is done, but the connection breaks before the answer. Settles once that has happened. */
  dropAnswer(target: Target): Promise<void> {
    return this.#add({ target, drop: true })
  }

  /** Forgets the faults that no call has met. */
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
