import { setTimeout as sleep } from 'node:timers/promises'
import type { Answer } from './http.ts'

interface Fault {
  path: string
  answer?: Answer
  delay?: number
  drop?: boolean
  done(): void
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
    return this.#add({ path, delay: ms })
  }

  /** The call's work is done, but the connection breaks before the answer. Settles once that has happened. */
  dropAnswer(path: string): Promise<void> {
    return this.#add({ path, drop: true })
  }

  take(path: string) {
    const index = this.#waiting.findIndex(fault => fault.path === path)
    if (index < 0) return null
    const [fault] = this.#waiting.splice(index, 1) as [Fault]
    return { ...fault, before: () => sleep(fault.delay ?? 0) }
  }

  #add(fault: Omit<Fault, 'done'>): Promise<void> {
    return new Promise(done => this.#waiting.push({ ...fault, done }))
  }
}
