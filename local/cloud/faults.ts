import { setTimeout as sleep } from 'node:timers/promises'
import type { Answer } from './http.ts'

interface Fault {
  path: string
  answer?: Answer
  /** What the call has to wait for. */
  before?(): Promise<void>
  drop?: boolean
  done?(): void
}

/** What goes wrong on request: each fault meets the next call of its path, in the order they were asked for. */
export class Faults {
  #waiting: Fault[] = []

  /** The call is answered with this and nothing is done. Settles once that has happened. */
  refuse(path: string, status: number, body: unknown = {}): Promise<void> {
    return this.#add({ path, answer: { status, body } })
  }

  /** The call waits this long before it is looked at. Settles once it has been answered. */
  delay(path: string, ms: number): Promise<void> {
    return this.#add({ path, before: () => sleep(ms) })
  }

  /** The call waits for the test. Settles once it has arrived, with what lets it go on. */
  hold(path: string): Promise<() => void> {
    return new Promise(arrived => {
      this.#waiting.push({ path, before: () => new Promise(goOn => arrived(goOn)) })
    })
  }

  /** The call's work is done, but the connection breaks before the answer. Settles once that has happened. */
  dropAnswer(path: string): Promise<void> {
    return this.#add({ path, drop: true })
  }

  take(path: string): Fault | undefined {
    const index = this.#waiting.findIndex(fault => fault.path === path)
    return index < 0 ? undefined : this.#waiting.splice(index, 1)[0]
  }

  #add(fault: Fault): Promise<void> {
    return new Promise(done => this.#waiting.push({ ...fault, done }))
  }
}
